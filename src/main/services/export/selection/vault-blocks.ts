/*
 * Reads datastores and blocks from the vault through a connection that the caller hands in, so the
 * queries belong to whatever transaction is open on it. `findDatastore` turns the public guid into
 * the row id that the other queries about a datastore take. Those that look up many ids share
 * `#forIds`, which asks in portions and strings the rows together, so an order made by SQL holds
 * only within a portion.
 */
import { MARKDOWN } from "../../../../../shared/datasources/sources/markdown.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";
import { toSourceFormat } from "./to-source-format.ts";

export interface ExportedDatastore {
  readonly id: number;
  readonly sourceFormat: string;
  /** Whether it holds what is written in a project. */
  readonly isOfProject: boolean;
}

/** Where a block stands and how it is sorted. A selection can have hundreds of thousands, so their texts come later. */
export interface BlockPlace {
  readonly _id: number;
  readonly container: number | null;
  readonly sequence: number;
  readonly ctime: number | null;
  readonly mtime: number | null;
  readonly datastore: number;
  readonly is_entry: number;
}

/**
 * 2000 ids make three queries, of 900, 900 and 200.
 */
const IDS_PER_QUERY = 900;

/**
 * The columns have to match `BlockPlace`, since the row type is only asserted and never checked
 * against the SQL.
 */
const PLACE = "SELECT _id, container, sequence, ctime, mtime, datastore, is_entry FROM block";

/** What an export reads of the vault. */
export class VaultBlocks {
  readonly #vault: QueryConnection;

  constructor(vault: QueryConnection) {
    this.#vault = vault;
  }

  /** Nothing for one that is being deleted. */
  findDatastore(guid: string): ExportedDatastore | undefined {
    // `IS` gives 0 where `source_domain` is null, while `=` would give null. Likewise `IS NOT`
    // keeps datastores that have no status.
    const row = this.#vault.get<{
      _id: number;
      name: string | null;
      metadata: string | null;
      isOfProject: number;
    }>(
      `SELECT datastore._id, datasource.name, datasource.metadata, source_domain IS 'project' AS isOfProject
       FROM datastore JOIN datasource ON datasource._id = datastore.datasource
       WHERE datastore.guid = ? AND datastore.status IS NOT 'deleting'`,
      guid,
    );
    if (!row) return undefined;
    const isOfProject = row.isOfProject === 1;
    return { id: row._id, sourceFormat: isOfProject ? MARKDOWN.id : toSourceFormat(row), isOfProject };
  }

  count(datastore: number): number {
    const sql = "SELECT COUNT(*) AS count FROM block WHERE datastore = ?";
    return this.#vault.get<{ count: number }>(sql, datastore)!.count;
  }

  /**
   * Ids without a block are left out, and the rows needn't come in the order of the ids.
   */
  findPlaces(ids: readonly number[]): BlockPlace[] {
    return this.#forIds<BlockPlace>(`${PLACE} WHERE _id IN (SELECT value FROM json_each(?))`, ids);
  }

  /**
   * The children of one container stay together and sorted, but containers are sorted only within
   * each portion. SQLite refuses the query if the named index is gone.
   */
  findChildren(containerIds: readonly number[], datastore: number): BlockPlace[] {
    const sql = `${PLACE} INDEXED BY idx_block_container
      WHERE container IN (SELECT value FROM json_each(?)) AND datastore = ?
      ORDER BY container, sequence, _id`;
    return this.#forIds<BlockPlace>(sql, containerIds, datastore);
  }

  /** In the order of the ids. */
  readNames(ids: readonly number[]): string[] {
    // `key` is the position in the JSON array. An id that occurs twice gives its name twice, but
    // one without a block gives none, and the names after it move up.
    const sql = `SELECT content FROM json_each(?) AS wanted CROSS JOIN block ON _id = wanted.value ORDER BY wanted.key`;
    return this.#forIds<{ content: string }>(sql, ids).map(({ content }) => content);
  }

  #forIds<Row>(sql: string, ids: readonly number[], ...further: readonly number[]): Row[] {
    const found: Row[] = [];
    for (const chunk of chunksOf(ids, IDS_PER_QUERY)) {
      // The ids travel as one JSON parameter, so the SQL is the same for any number of them. Rows
      // are pushed singly because spreading very many into one call can exceed the limit for
      // arguments.
      for (const row of this.#vault.all<Row>(sql, JSON.stringify(chunk), ...further)) found.push(row);
    }
    return found;
  }
}
