#include "kernel/formats/ifc/parametric_profile.h"

#include <Geom_Circle.hxx>

#include "kernel/formats/ifc/faults.h"
#include "kernel/formats/ifc/placement.h"
#include "kernel/geometry/occt.h"

namespace kvn::kernel {
namespace {

using Corners = std::vector<RoundCorner>;

IfcPath Circle(double radius) { return {new Geom_Circle(gp::XOY(), radius)}; }

IfcPath Rectangle(double x, double y, double radius) {
  return Polygon({{{x, y}, radius}, {{-x, y}, radius}, {{-x, -y}, radius}, {{x, -y}, radius}}, true);
}

// A flange or leg that gets thinner towards its end. Its thickness is that in the middle between the web and the end.
struct Flange {
  double length, thickness, slope = 0;                                                      // as a tangent
  double At(double distance) const { return thickness + slope * (length / 2 - distance); }  // from where it begins
};

// Sizes as the file has them, by position.
class Sizes {
 public:
  Sizes(const IfcEntity& profile, double angle_unit) : profile_(profile), angle_unit_(angle_unit) {}
  double operator[](size_t i) const { return profile_[i].Number(); }
  double Or(size_t i, double otherwise) const { return profile_[i].Number(otherwise); }
  double Slope(size_t i) const { return std::tan(AngleOf(profile_[i], angle_unit_)); }
  size_t count() const { return profile_.arguments.size(); }

 private:
  const IfcEntity& profile_;
  const double angle_unit_;
};

// Both flanges of an I, from the upper right corner on.
struct HalfOfI {
  double width, thickness, fillet, edge, slope;
};
Corners IShape(double depth, double web, const HalfOfI& top, const HalfOfI& bottom) {
  const double y = depth / 2, w = web / 2;
  const Flange upper{top.width / 2, top.thickness, top.slope}, lower{bottom.width / 2, bottom.thickness, bottom.slope};
  const double a = upper.length, b = lower.length;
  return {{{a, y}},
          {{-a, y}},
          {{-a, y - upper.At(a)}, top.edge},
          {{-w, y - upper.At(w)}, top.fillet},
          {{-w, lower.At(w) - y}, bottom.fillet},
          {{-b, lower.At(b) - y}, bottom.edge},
          {{-b, -y}},
          {{b, -y}},
          {{b, lower.At(b) - y}, bottom.edge},
          {{w, lower.At(w) - y}, bottom.fillet},
          {{w, y - upper.At(w)}, top.fillet},
          {{a, y - upper.At(a)}, top.edge}};
}

Corners IShape(const Sizes& size) {
  const HalfOfI both{size[3], size[6], size[7], size[8], size.Slope(9)};
  return IShape(size[4], size[5], both, both);
}

Corners AsymmetricIShape(const Sizes& size) {
  const bool has_slopes = size.count() > 12;  // older files tell the centre of gravity there
  const auto later = [&](size_t i) { return has_slopes ? size[i] : 0; };
  const auto slope = [&](size_t i) { return has_slopes ? size.Slope(i) : 0; };
  const HalfOfI top{size[8], size.Or(9, size[6]), size[10], later(13), slope(14)};
  return IShape(size[4], size[5], top, {size[3], size[6], size[7], later(11), slope(12)});
}

Corners LShape(const Sizes& size) {
  const double y = size[3] / 2, x = size.Or(4, size[3]) / 2, fillet = size[6], edge = size[7], slope = size.Slope(8);
  const Flange flat{2 * x, size[5], slope}, upright{2 * y, size[5], slope};
  // Where the inner sides of both legs meet.
  const double across = (upright.At(0) - slope * flat.At(0)) / (1 - slope * slope), up = flat.At(across);
  return {{{-x, -y}},
          {{x, -y}},
          {{x, flat.At(2 * x) - y}, edge},
          {{across - x, up - y}, fillet},
          {{upright.At(2 * y) - x, y}, edge},
          {{-x, y}}};
}

Corners TShape(const Sizes& size) {
  const double y = size[3] / 2, x = size[4] / 2, fillet = size[7], flange_edge = size[8], web_edge = size[9];
  const Flange flange{x, size[6], size.Slope(11)}, web{2 * y, size[5] / 2, size.Slope(10)};
  // Where web and flange meet.
  const double neck = (web.At(0) - web.slope * flange.At(0)) / (1 - web.slope * flange.slope);
  const double end = web.At(2 * y), under = y - flange.At(neck);
  return {{{x, y}},
          {{-x, y}},
          {{-x, y - flange.At(x)}, flange_edge},
          {{-neck, under}, fillet},
          {{-end, -y}, web_edge},
          {{end, -y}, web_edge},
          {{neck, under}, fillet},
          {{x, y - flange.At(x)}, flange_edge}};
}

Corners UShape(const Sizes& size) {
  const double y = size[3] / 2, x = size[4] / 2, web = size[5], fillet = size[7], edge = size[8];
  const Flange flange{2 * x, size[6], size.Slope(9)};
  const double end = y - flange.At(2 * x), inner = y - flange.At(web);
  return {{{-x, y}},
          {{-x, -y}},
          {{x, -y}},
          {{x, -end}, edge},
          {{web - x, -inner}, fillet},
          {{web - x, inner}, fillet},
          {{x, end}, edge},
          {{x, y}}};
}

Corners ZShape(const Sizes& size) {
  const double y = size[3] / 2, web = size[5] / 2, x = size[4] - web, under = y - size[6], fillet = size[7],
               edge = size[8];
  return {{{-x, y}}, {{-x, under}, edge}, {{-web, under}, fillet}, {{-web, -y}},
          {{x, -y}}, {{x, -under}, edge}, {{web, -under}, fillet}, {{web, y}}};
}

// A bent sheet.
Corners CShape(const Sizes& size) {
  const double y = size[3] / 2, x = size[4] / 2, wall = size[5], lip = y - size[6], inner = size[7],
               outer = inner > 0 ? inner + wall : 0;
  return {{{x, y}, outer},
          {{-x, y}, outer},
          {{-x, -y}, outer},
          {{x, -y}, outer},
          {{x, -lip}},
          {{x - wall, -lip}},
          {{x - wall, wall - y}, inner},
          {{wall - x, wall - y}, inner},
          {{wall - x, y - wall}, inner},
          {{x - wall, y - wall}, inner},
          {{x - wall, lip}},
          {{x, lip}}};
}

Corners Trapezium(const Sizes& size) {
  const double x = size[3] / 2, top = size[4], y = size[5] / 2, offset = size[6];
  return {{{-x, -y}}, {{x, -y}}, {{-x + offset + top, y}}, {{-x + offset, y}}};
}

struct Row {
  std::string_view type;
  Corners (*corners)(const Sizes& size);
};
constexpr Row kPolygons[] = {{"IFCISHAPEPROFILEDEF", IShape}, {"IFCASYMMETRICISHAPEPROFILEDEF", AsymmetricIShape},
                             {"IFCLSHAPEPROFILEDEF", LShape}, {"IFCTSHAPEPROFILEDEF", TShape},
                             {"IFCUSHAPEPROFILEDEF", UShape}, {"IFCZSHAPEPROFILEDEF", ZShape},
                             {"IFCCSHAPEPROFILEDEF", CShape}, {"IFCTRAPEZIUMPROFILEDEF", Trapezium}};

}  // namespace

std::vector<IfcPath> ParametricProfile(const IfcEntity& profile, double angle_unit) {
  const Sizes size(profile, angle_unit);
  const std::string_view type = profile.type;
  for (const Row& row : kPolygons)
    if (type == row.type) {
      static_cast<void>(SizeOf(profile[3]));  // which all of them need
      return {Polygon(row.corners(size), true)};
    }
  if (type == "IFCCIRCLEPROFILEDEF") return {Circle(SizeOf(profile[3]))};
  if (type == "IFCCIRCLEHOLLOWPROFILEDEF") {
    const double radius = SizeOf(profile[3]), wall = SizeOf(profile[4]);
    if (wall >= radius) return {Circle(radius)};
    return {Circle(radius), Circle(radius - wall)};
  }
  if (type != "IFCELLIPSEPROFILEDEF" && type.find("RECTANGLE") == std::string_view::npos) ThrowUnknown(profile);
  const double a = SizeOf(profile[3]), b = SizeOf(profile[4]);
  if (type == "IFCELLIPSEPROFILEDEF") return {{MakeEllipse(gp::XOY(), a, b).curve}};
  if (type == "IFCRECTANGLEPROFILEDEF") return {Rectangle(a / 2, b / 2, 0)};
  if (type == "IFCROUNDEDRECTANGLEPROFILEDEF") return {Rectangle(a / 2, b / 2, size[5])};
  const double wall = size[5], inner = std::min(a, b) / 2 - wall;
  if (inner <= 0) return {Rectangle(a / 2, b / 2, size[7])};
  return {Rectangle(a / 2, b / 2, size[7]), Rectangle(a / 2 - wall, b / 2 - wall, size[6])};
}

}  // namespace kvn::kernel
