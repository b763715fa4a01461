import { basename } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { hasPlace } from "../../../../../shared/datasources/has-place.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { extensionOf } from "../../../features/import-v2/plugins/filesystem/walk/name-of.ts";
import { DATASOURCE_ALIASES } from "../../../features/import-v2/shared/datasource-aliases.ts";
import { readNotedFiles } from "../../../features/import-v2/shared/source-files/noted-files.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { CANDIDATE_EXTENSIONS } from "../scan/detect-source.ts";

interface ImportedFile {
  readonly path: string;
  /** The SHA-256 that it had then, in hexadecimal. */
  readonly checksum: string;
  readonly datastoreGuid: string;
  readonly datastoreName: string;
  readonly datasource: string | undefined;
}

interface Datastore {
  readonly id: number;
  readonly guid: string;
  readonly name: string;
  readonly kind: string;
  /** "" for several files. */
  readonly place: string;
}

const FIND_DATASTORES = `
  SELECT _id AS id, guid, name, ifnull(source_domain, '') AS kind, ifnull(source_uri, '') AS place
  FROM datastore WHERE status IN ('active', 'pending') ORDER BY _id DESC`;

/** What was imported from the list of found files itself, however the files have changed since. */
const FIND_CHOSEN_FINDINGS = `
  SELECT source_path AS path, imported_sha256 AS checksum, guid AS datastoreGuid, name AS datastoreName,
    source_domain AS datasource
  FROM discovery_provenance JOIN datastore ON guid = datastore_guid
  WHERE imported_sha256 IS NOT NULL AND status IN ('active', 'pending')`;

/** The files that a vault's sources were made of. A scan asks for thousands, so they are read once. */
export class ImportedFiles {
  /** Where the exports lie that the vault has, if they are still there: each a file, or a folder of files. */
  readonly paths: readonly string[];
  readonly #datastores: readonly Datastore[];
  readonly #halfKnown: readonly Datastore[];
  readonly #byPath: ReadonlyMap<string, readonly ImportedFile[]>;
  readonly #byChecksum: ReadonlyMap<string, readonly ImportedFile[]>;
  readonly #byEarlierChecksum: ReadonlyMap<string, readonly ImportedFile[]>;

  constructor(vault: QueryConnection) {
    this.#datastores = vault.all<Datastore>(FIND_DATASTORES);
    const noted = this.#datastores.flatMap(({ id, guid: datastoreGuid, name: datastoreName, kind }) => {
      const datasource = DATASOURCE_ALIASES.get(kind);
      return readNotedFiles(vault, id).map((file) => ({ ...file, datastoreGuid, datastoreName, datasource }));
    });
    const all = [...noted, ...vault.all<ImportedFile>(FIND_CHOSEN_FINDINGS)];
    this.#byPath = Map.groupBy(noted, ({ path }) => path);
    this.#byChecksum = Map.groupBy(all, ({ checksum }) => checksum);
    const earlier = noted.flatMap(
      (file) => file.earlierChecksums?.map((checksum) => ({ ...file, checksum })) ?? [],
    );
    this.#byEarlierChecksum = Map.groupBy(earlier, ({ checksum }) => checksum);
    const ofExports = this.#datastores.filter(holdsExports);
    const notedGuids = new Set(noted.map(({ datastoreGuid }) => datastoreGuid));
    this.#halfKnown = ofExports.filter(({ guid, place }) => place === "" || !notedGuids.has(guid));
    const places = ofExports.map(({ place }) => place);
    this.paths = [...new Set([...all.map(({ path }) => path), ...places])];
  }

  /** As they were imported last, those of newer sources first. */
  findByPath(datasource: string, path: string): readonly ImportedFile[] {
    return (this.#byPath.get(path) ?? []).filter((file) => file.datasource === datasource);
  }

  findByChecksum(datasource: string, checksum: string): readonly ImportedFile[] {
    return (this.#byChecksum.get(checksum) ?? []).filter((file) => file.datasource === datasource);
  }

  /** Those in place of which a newer one has come in. */
  findByEarlierChecksum(datasource: string, checksum: string): readonly ImportedFile[] {
    return (this.#byEarlierChecksum.get(checksum) ?? []).filter((file) => file.datasource === datasource);
  }

  /** Sources that may have files which aren't noted: earlier versions noted none. */
  listHalfKnown(datasource: string): readonly Pick<Datastore, "guid" | "name">[] {
    return this.#halfKnown.filter(({ kind }) => DATASOURCE_ALIASES.get(kind) === datasource);
  }

  /** The source that was made of a folder in which the file lies. */
  findFolder(datasource: string, path: string): Datastore | undefined {
    return this.#datastores.find(
      ({ kind, place }) =>
        place !== "" &&
        DATASOURCE_ALIASES.get(kind) === datasource &&
        isInside(place, path) &&
        place !== path,
    );
  }
}

/** The folder of a program, and one of the user's own, can be large and holds no exports. */
function holdsExports({ kind, place }: Datastore): boolean {
  if (CANDIDATE_EXTENSIONS.has(extensionOf(basename(place)))) return true;
  const id = DATASOURCE_ALIASES.get(kind);
  const datasource = IMPORTABLE_DATASOURCES.find((each) => each.id === id);
  return datasource !== undefined && !hasPlace(datasource.importer);
}
