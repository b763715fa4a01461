import { homedir } from "node:os";
import { join } from "node:path";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { DialogPresets } from "../../../services/platform-capabilities/dialog-presets.ts";
import { showSystemPermissionDialog } from "../../../services/platform-capabilities/show-system-permission-dialog.ts";
import { SystemCapabilities } from "../../../services/platform-capabilities/system-capabilities.ts";
import { findArchive } from "../archives/find-archive.ts";
import { sourcePathsOf } from "./import-source.ts";
import { pathOfSetting } from "./path-of-setting.ts";

type Request = Pick<ImportInput, "datasourceName" | "source" | "pluginConfig">;

/** The data sources whose files macOS shows only to programs that the user trusts with the whole disk. */
const FDA_REQUIRED_DATASOURCES = new Map([
  [
    "imessage",
    { describeDialog: DialogPresets.fullDiskAccessForImessage, ownDatabase: "Library/Messages/chat.db" },
  ],
  [
    "apple-notes",
    {
      describeDialog: DialogPresets.fullDiskAccessForAppleNotes,
      ownDatabase: "Library/Group Containers/group.com.apple.notes/NoteStore.sqlite",
    },
  ],
]);
/** In which an import can name what it reads instead. */
const PATH_SETTINGS = ["iMessageBackupPath", "iMessageDbPath", "manifestDbPath", "databasePath"];

/**
 * Asks the user for access if what is to be imported can't be opened without, and answers why the import can't start now.
 * A copy elsewhere needs none.
 */
export async function validateFdaAccess(
  request: Request,
  refusal = "Full Disk Access is required for this import.",
): Promise<string | null> {
  const needs = FDA_REQUIRED_DATASOURCES.get(request.datasourceName);
  if (!needs || process.platform !== "darwin") return null;
  const chosen = listChosenPaths(request);
  const paths = chosen.length > 0 ? chosen : [join(homedir(), needs.ownDatabase)];
  if (!paths.some((path) => SystemCapabilities.isRefused(path))) return null;
  const { action } = await showSystemPermissionDialog(needs.describeDialog());
  return action === "open-settings"
    ? "Please grant Full Disk Access in System Settings, then restart the application and try again."
    : refusal;
}

function listChosenPaths({ source, pluginConfig = {} }: Request): string[] {
  const named = PATH_SETTINGS.map((setting) => pathOfSetting(pluginConfig[setting]));
  return [...sourcePathsOf(source), ...named]
    .filter((path) => path !== undefined)
    .map((path) => findArchive(path)?.zipPath ?? path);
}
