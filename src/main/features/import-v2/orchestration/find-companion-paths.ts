import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { DATASOURCE_ALIASES } from "../shared/datasource-aliases.ts";
import { getRoamLocalAssetsBasePath } from "./discovery/roam-local-assets.ts";
import { pathOfSetting } from "./path-of-setting.ts";
import { UserPathValidator } from "./user-path-validator.ts";

type Request = Pick<ImportInput, "source" | "pluginConfig">;

/** By data source. What a database or an export names elsewhere stays out of reach. */
const COMPANIONS: Readonly<Record<string, (request: Request) => readonly (string | null)[]>> = {
  imessage({ source, pluginConfig = {} }) {
    const { iMessageBackupPath, iMessageDbPath, databasePath } = pluginConfig;
    const messages = join(homedir(), "Library/Messages");
    const chosen = source.type === "file" ? source.path : join(messages, "chat.db");
    const database = pathOfSetting(iMessageDbPath) ?? pathOfSetting(databasePath) ?? chosen;
    return [
      pathOfSetting(iMessageBackupPath) ?? null,
      ...(source.type === "data" ? databaseFiles(database) : []),
      // A folder of Messages that was copied brings its attachments with it.
      join(dirname(database), "Attachments"),
      join(messages, "Attachments"),
    ];
  },
  "apple-notes"({ source, pluginConfig = {} }) {
    const { backup, manifestDbPath, databasePath } = pluginConfig;
    const notes = join(homedir(), "Library/Group Containers/group.com.apple.notes/NoteStore.sqlite");
    const database = source.type === "file" ? source.path : (pathOfSetting(databasePath) ?? notes);
    const isBackup = basename(database) === "Manifest.db";
    const manifest = backup === true ? pathOfSetting(manifestDbPath) : isBackup ? database : undefined;
    return [
      manifest ? dirname(manifest) : null,
      ...(source.type === "data" ? databaseFiles(database) : []),
      join(dirname(database), "Accounts"),
    ];
  },
  "roam-research": () => [getRoamLocalAssetsBasePath()],
};

/** What an import may read beside its source: the attachments that lie elsewhere, and a database that no source names. */
export function findCompanionPaths({ datasourceName, ...request }: ImportInput): string[] {
  const companions = COMPANIONS[DATASOURCE_ALIASES.get(datasourceName) ?? datasourceName]?.(request) ?? [];
  return [...new Set(companions)]
    .filter((path) => path !== null && existsSync(path))
    .map((path) => UserPathValidator.validateUserPath(path!));
}

/** The newest entries of a database in use stand beside it. */
function databaseFiles(path: string): string[] {
  return [path, `${path}-wal`, `${path}-shm`];
}
