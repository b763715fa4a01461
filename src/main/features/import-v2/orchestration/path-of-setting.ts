import { homedir } from "node:os";
import { fromSystemPath } from "../../../filesystem/worker/system-path.ts";

/** What an importer's setting names, if that is a path. */
export function pathOfSetting(setting: unknown): string | undefined {
  if (typeof setting !== "string" || !setting) return undefined;
  if (setting.startsWith("system://")) return fromSystemPath(setting);
  return setting.replace(/^~(?=$|[/\\])/, homedir());
}
