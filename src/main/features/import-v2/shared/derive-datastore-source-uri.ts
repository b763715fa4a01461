import type { ImportInput, ImportSource } from "../../../../../shared/imports/import-input.ts";
import { fromSystemPath } from "../../../filesystem/worker/system-path.ts";
import { normalizeSourceUri } from "../../../services/datastore/normalize-source-uri.ts";
import { pathOfSetting } from "../orchestration/path-of-setting.ts";
import { DATASOURCE_ALIASES } from "./datasource-aliases.ts";

interface Database {
  /** Of the importer, each of which may name another one. */
  readonly settings: readonly string[];
  /** The one of this Mac. */
  readonly ownPath: string;
}

/** What is read without being chosen. */
const DATABASES: Readonly<Record<string, Database>> = {
  imessage: {
    settings: ["iMessageBackupPath", "iMessageDbPath", "databasePath"],
    ownPath: "~/Library/Messages",
  },
  "apple-notes": {
    settings: ["manifestDbPath", "databasePath"],
    ownPath: "~/Library/Group Containers/group.com.apple.notes/NoteStore.sqlite",
  },
};

/** Where the source of an import lies; "" when that is no single file or folder. What is read may be a copy of it. */
export function deriveSourcePlace({ datasourceName, source, pluginConfig, metadata }: ImportInput): string {
  if (metadata?.originalSourceUri !== undefined) return metadata.originalSourceUri;
  const database = DATABASES[DATASOURCE_ALIASES.get(datasourceName) ?? ""];
  if (source.type !== "data" || !database) return deriveDatastoreSourceUri(source);
  const { settings, ownPath } = database;
  const [path = ownPath] = settings.flatMap((setting) => pathOfSetting(pluginConfig?.[setting]) ?? []);
  return normalizeSourceUri(pathOfSetting(path)!);
}

/** Under which address a datastore remembers what it was imported from; "" when that is no single file or folder. */
export function deriveDatastoreSourceUri(source: ImportSource): string {
  const path = pathOf(source);
  return normalizeSourceUri(path.startsWith("system://") ? fromSystemPath(path) : path);
}

function pathOf(source: ImportSource): string {
  switch (source.type) {
    case "file":
    case "directory":
      return source.path;
    case "files":
      return source.files.length === 1 ? source.files[0]!.path : "";
    default:
      return "";
  }
}
