# Prints what ezdxf finds in an ACIS file, as three.mjs does. It knows plane faces with straight edges only.
import sys

try:
    from ezdxf.acis import api
    from ezdxf.math import BoundingBox

    with open(sys.argv[1]) as file:
        bodies = api.load(file.read())
    box = BoundingBox(vertex for body in bodies for mesh in api.mesh_from_body(body) for vertex in mesh.vertices)
    print("read", *box.extmin, *box.extmax, len(bodies), 0, 0)
except ImportError:
    print("missing")
except Exception as error:
    print("refused", str(error) or type(error).__name__)
