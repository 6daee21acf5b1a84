// The menu item that hides and shows all PMI.
var _zb7nlm_SHOWPMI_isDisplayed;
var _zb7nlm_MenuEventHandler = new MenuEventHandler();
_zb7nlm_MenuEventHandler.onEvent = function (event) {
  if (event.menuItemName == "PMISHOW") ChangePMIVisibility(event.menuItemChecked);
};
runtime.addEventHandler(_zb7nlm_MenuEventHandler);
if (!_zb7nlm_SHOWPMI_isDisplayed) runtime.addCustomMenuItem("PMISHOW", "Show PMI", "checked", 1);
_zb7nlm_SHOWPMI_isDisplayed = true;
