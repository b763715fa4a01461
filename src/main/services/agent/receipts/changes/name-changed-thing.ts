import type { ChangedThing } from "../../../../../../shared/agent/agent-change.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../../database/vault/readable-content.ts";
import { titleOf } from "../../../vault-query/shorten-content.ts";
import type { ThingReference } from "./find-changed-thing.ts";

export interface NamingDatabases {
  readonly vault: QueryConnection;
  /** Absent for whoever has never talked with the assistant. */
  readonly memory?: QueryConnection | undefined;
  readonly actors: QueryConnection;
  /** Absent as long as no agent has files. */
  readonly files?: QueryConnection | undefined;
}

interface Named {
  readonly id: number | string;
  readonly name: string;
}

interface Entry {
  readonly _id: number;
  readonly content: string;
  readonly datastoreId: number;
  readonly rootId: number;
}

const BY_ROW = {
  source: "SELECT _id AS id, name FROM datastore WHERE _id = @id OR guid = @id",
  project: "SELECT _id AS id, name FROM project WHERE _id = @id OR guid = @id",
  collection: "SELECT _id AS id, name FROM vault_collection WHERE _id = @id OR guid = @id",
  import: `
    SELECT datastore._id AS id, datastore.name FROM event
    LEFT JOIN event_import ON event_import.event_id = event._id
    LEFT JOIN event_update ON event_update.event_id = event._id
    LEFT JOIN event_reparse ON event_reparse.event_id = event._id
    LEFT JOIN event_export ON event_export.event_id = event._id
    JOIN datastore ON datastore._id = coalesce(event_import.datastore, event_update.datastore,
      event_reparse.datastore, event_export.datastore)
    WHERE event.guid = @id`,
};

// A file is found by its project.
const FILE = `
  SELECT project_id AS id, logical_path AS name FROM agent_workspace_manifest_entries
  JOIN agent_workspaces USING (workspace_id) WHERE entry_id = @id AND revoked_at IS NULL AND project_id IS NOT NULL`;

/** More than any title has. */
const READ_CHARACTERS = 1000;

const ENTRY = `
  SELECT _id, substr(content, 1, ${READ_CHARACTERS}) AS content, datastore AS datastoreId,
    coalesce(root_id, _id) AS rootId
  FROM block WHERE _id = @id`;

/** Tells how something is called now. What is gone keeps the name that its receipt knows. */
export function nameChangedThing(reference: ThingReference, databases: NamingDatabases): ChangedThing {
  const { vault, memory, actors, files } = databases;
  const { kind, ids, name = null } = reference;
  const look = (connection: QueryConnection | undefined, sql: string) =>
    connection && findFirst<Named>(connection, sql, ids);
  switch (kind) {
    case "source":
    case "project":
    case "collection":
      return describe(kind, look(vault, BY_ROW[kind]), name);
    case "import":
      // As long as it runs, only its source is there.
      return describe("source", look(vault, BY_ROW.import) ?? look(vault, BY_ROW.source), name);
    case "entry":
      return describeEntries(ids, findEntry(vault, ids));
    case "fact":
      // What was to be forgotten is not told again.
      return describe(
        kind,
        look(memory, "SELECT id, content AS name FROM memory_records WHERE id = @id"),
        null,
      );
    case "conversation":
      return describe(kind, look(memory, "SELECT id, title AS name FROM agent_threads WHERE id = @id"), null);
    case "vault":
      return describe(kind, look(actors, "SELECT id, name FROM vaults WHERE id = @id"), name);
    case "file": {
      const file = look(files, FILE);
      return describe(kind, file ?? look(vault, BY_ROW.project), name, file?.name ?? name);
    }
    case "schedule":
      return { kind, name, ...(ids[0] !== undefined && { id: String(ids[0]) }) };
  }
}

function describe(
  kind: ChangedThing["kind"],
  found: Named | undefined,
  formerName: string | null,
  name = found?.name ?? formerName,
): ChangedThing {
  return { kind, name: name || null, ...(found && { id: String(found.id) }) };
}

function findEntry(vault: QueryConnection, ids: ThingReference["ids"]): Entry | undefined {
  const entry = findFirst<Entry>(vault, ENTRY, ids);
  const form = { mostCharacters: READ_CHARACTERS, isLine: true };
  return entry && withReadableContent(vault.raw, [entry], form)[0];
}

function describeEntries(ids: ThingReference["ids"], entry: Entry | undefined): ChangedThing {
  const count = ids.length;
  if (!entry) return { kind: "entry", name: null, count };
  const { content, datastoreId, rootId } = entry;
  return { kind: "entry", id: String(ids[0]), name: titleOf(content) || null, datastoreId, rootId, count };
}

/** The receipt can name one thing in several ways, and numbers as texts. */
function findFirst<Row>(
  connection: QueryConnection,
  sql: string,
  ids: ThingReference["ids"],
): Row | undefined {
  for (const id of ids) {
    const found = connection.get<Row>(sql, { id: /^\d+$/.test(String(id)) ? Number(id) : id });
    if (found) return found;
  }
  return undefined;
}
