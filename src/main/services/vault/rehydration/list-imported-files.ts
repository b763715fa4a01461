import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import type { FileIdentity } from "../../inbox/ledger/candidate-ledger.ts";
import { identifyFile } from "../../inbox/ledger/identify-file.ts";
import type { RebuildPlan } from "./plan-rebuild.ts";

/** A file in the vault's inbox, with the source that it has become. */
export interface ImportedFile extends FileIdentity {
  readonly datastoreGuid: string;
}

const LOOKED_AT_AT_ONCE = 32;

/**
 * For a vault whose old database can't tell what the inbox has imported: the files there that a source names, unless they
 * are younger than that.
 */
export async function listImportedFiles(
  inboxFolder: string,
  { datastores, notes }: Pick<RebuildPlan, "datastores" | "notes">,
): Promise<ImportedFile[]> {
  const sources = new Map(
    datastores.flatMap(({ guid }) => {
      const note = notes.get(guid);
      return note?.sourceUri ? [[note.sourceUri, note] as const] : [];
    }),
  );
  const names = await readdir(inboxFolder).catch(() => []);
  const files = await mapConcurrently(names, LOOKED_AT_AT_ONCE, async (name) => {
    const source = sources.get(join(inboxFolder, name));
    const file = source && (await identifyFile(join(inboxFolder, name)).catch(() => undefined));
    return file && file.mtimeMs <= source.ctime ? { ...file, datastoreGuid: source.guid } : undefined;
  });
  return files.filter((file) => file !== undefined);
}
