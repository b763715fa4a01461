import { realpath } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../shared/datasources/datasources.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { readFollowedPlace } from "../../features/import-v2/pipeline/followed-place.ts";
import { DATASOURCE_ALIASES } from "../../features/import-v2/shared/datasource-aliases.ts";
import { isInside } from "../../filesystem/guards/is-inside.ts";

interface FoundSource {
  readonly guid: string;
  readonly name: string;
}

interface SourceRow extends FoundSource {
  readonly id: number;
  readonly datasource: string;
  readonly uri: string | null;
}

const LIST_SOURCES = `
  SELECT datastore._id AS id, guid, datastore.name, datasource.name AS datasource, source_uri AS uri
  FROM datastore JOIN datasource ON datasource._id = datastore.datasource
  WHERE status IS NOT 'deleting' AND source_domain IS NOT 'project'`;

/** The source of which an update would take in what is exported into a folder. */
export async function findSourceAround(
  vault: QueryConnection,
  folder: string,
): Promise<FoundSource | undefined> {
  const realFolder = await findRealPath(folder);
  for (const { id, guid, name, datasource, uri } of vault.all<SourceRow>(LIST_SOURCES)) {
    const type = DATASOURCE_ALIASES.get(datasource);
    if (!IMPORTABLE_DATASOURCES.some((each) => each.id === type && each.importer.follows)) continue;
    const place = readFollowedPlace(vault, id)?.path ?? uri;
    // Accounts are no folders.
    if (!place || !isAbsolute(place)) continue;
    if (isInside(await findRealPath(place), realFolder)) return { guid, name };
  }
  return undefined;
}

/** What isn't there keeps the name that it had. */
const findRealPath = (path: string): Promise<string> => realpath(path).catch(() => path);
