import { DialogPresets } from "../../../services/platform-capabilities/dialog-presets.ts";
import { showSystemPermissionDialog } from "../../../services/platform-capabilities/show-system-permission-dialog.ts";
import { SystemCapabilities } from "../../../services/platform-capabilities/system-capabilities.ts";

/** The data sources whose files macOS shows only to programs that the user trusts with the whole disk. */
const FDA_REQUIRED_DATASOURCES = new Map([
  ["imessage", DialogPresets.fullDiskAccessForImessage],
  ["apple-notes", DialogPresets.fullDiskAccessForAppleNotes],
]);

/** Asks the user for access that is missing, and answers why the import can't start now. */
export async function validateFdaAccess(datasourceName: string): Promise<string | null> {
  const describeDialog = FDA_REQUIRED_DATASOURCES.get(datasourceName);
  if (!describeDialog || SystemCapabilities.getCapabilities().fullDiskAccess.available) return null;
  const { action } = await showSystemPermissionDialog(describeDialog());
  return action === "open-settings"
    ? "Please grant Full Disk Access in System Settings, then restart the application and try again."
    : "Full Disk Access is required for this import.";
}
