import type {
  AgentChange,
  AgentChangePage,
  ListChangesRequest,
} from "../../../../../../shared/agent/agent-change.ts";
import { parseRecord } from "../../../../../../shared/values.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { parseProjectAgentId } from "../../../../database/context/project-agent-id.ts";
import { findChangedThing, type ThingReference } from "./find-changed-thing.ts";
import { hasChangedSomething } from "./has-changed-something.ts";
import { type NamingDatabases, nameChangedThing } from "./name-changed-thing.ts";
import { type ChangeRow, readChanges } from "./read-changes.ts";

export interface ChangeLogDatabases extends NamingDatabases {
  readonly receipts: QueryConnection;
}

export interface ChangeLogParts {
  /** None of them may be kept while something else is waited for. */
  readonly openDatabases: () => Promise<ChangeLogDatabases>;
  /** All actions that don't only read. */
  readonly actionIds: readonly string[];
  /** How people are told what an action has done. */
  readonly findDeed: (actionId: string) => string | undefined;
  /** For runs that go on or were cut off: only those that have ended are in the journal. */
  readonly findThreadOfJob: (runId: string) => Promise<string | undefined>;
}

interface Thread {
  readonly id: string;
  readonly title: string;
}

interface Made {
  readonly row: ChangeRow;
  readonly thing: ThingReference | undefined;
}

/** Actions that may do something, but leave nothing that one could change back. */
const CHANGE_NOTHING = new Set([
  "action.work.cancel",
  "import.cancel",
  "export.cancel",
  "shell.openFile",
  "shell.openUrl",
  "link.preview.generate",
  "vault.setActive",
]);

const PAGE_SIZE = 100;
const ROWS_AT_ONCE = 200;

const JOURNAL = `
  SELECT run_id AS runId, thread_id AS threadId FROM agent_runs
  WHERE run_id IN (SELECT value FROM json_each(?))`;
const THREADS = "SELECT id, title FROM agent_threads WHERE id IN (SELECT value FROM json_each(?))";

/** Tells from the receipts what agents and programs outside have changed in a vault. */
export class ChangeLog {
  readonly #openDatabases: ChangeLogParts["openDatabases"];
  readonly #actionIds: readonly string[];
  readonly #findDeed: ChangeLogParts["findDeed"];
  readonly #findThreadOfJob: ChangeLogParts["findThreadOfJob"];

  constructor({ openDatabases, actionIds, findDeed, findThreadOfJob }: ChangeLogParts) {
    this.#openDatabases = openDatabases;
    this.#findThreadOfJob = findThreadOfJob;
    this.#findDeed = findDeed;
    this.#actionIds = actionIds.filter((id) => !CHANGE_NOTHING.has(id));
  }

  /** The latest first. */
  async list({
    vaultId,
    since,
    datastoreId,
    limit = PAGE_SIZE,
    offset = 0,
  }: ListChangesRequest): Promise<AgentChangePage> {
    const agents = readAgents((await this.#openDatabases()).actors);
    const query = { vaultId, since, actionIds: this.#actionIds, agentIds: [...agents.keys()] };
    const made: Made[] = [];
    let next: number | null = offset;
    while (next !== null && made.length < limit) {
      const first: number = next;
      const rows = await readChanges((await this.#openDatabases()).receipts, query, ROWS_AT_ONCE, first);
      const databases = await this.#openDatabases();
      next = rows.length === ROWS_AT_ONCE ? first + rows.length : null;
      for (const [index, row] of rows.entries()) {
        const change = readChange(row);
        if (change && concerns(change, datastoreId, databases)) made.push(change);
        if (made.length < limit) continue;
        next = first + index + 1;
        break;
      }
    }
    const threads = await this.#findThreads(made.flatMap(({ row }) => row.runId ?? []));
    const databases = await this.#openDatabases();
    const changes = made.map((each) => {
      const deed = this.#findDeed(each.row.actionId);
      return { ...describe(each, agents, threads, databases), ...(deed && { deed }) };
    });
    return { changes, nextOffset: next };
  }

  /** The conversations of runs, as far as they are there. */
  async #findThreads(runIds: readonly string[]): Promise<ReadonlyMap<string, Thread>> {
    const journal = (await this.#openDatabases()).memory?.all<{ runId: string; threadId: string }>(
      JOURNAL,
      JSON.stringify(runIds),
    );
    const found = new Map(journal?.map(({ runId, threadId }) => [runId, threadId]));
    for (const runId of new Set(runIds)) {
      const threadId = found.get(runId) ?? (await this.#findThreadOfJob(runId));
      if (threadId) found.set(runId, threadId);
    }
    const { memory } = await this.#openDatabases();
    const threads = memory?.all<Thread>(THREADS, JSON.stringify([...found.values()])) ?? [];
    const byId = new Map(threads.map((thread) => [thread.id, thread]));
    return new Map(
      [...found].flatMap(([runId, threadId]) => {
        const thread = byId.get(threadId);
        return thread ? [[runId, thread]] : [];
      }),
    );
  }
}

/** Nothing where the action answers that it has changed nothing. */
function readChange(row: ChangeRow): Made | undefined {
  const { actionId, actorId } = row;
  // A project's own agent needn't name it.
  const ownProject = parseProjectAgentId(actorId ?? "");
  const inputs = { projectId: ownProject?.projectId, ...parseRecord(row.inputs) };
  const outputs = parseRecord(row.outputs) ?? {};
  return hasChangedSomething(outputs)
    ? { row, thing: findChangedThing({ actionId, inputs, outputs }) }
    : undefined;
}

function concerns({ thing }: Made, datastoreId: number | undefined, databases: NamingDatabases): boolean {
  if (datastoreId === undefined) return true;
  if (!thing) return false;
  const { kind, id, datastoreId: ofEntry } = nameChangedThing(thing, databases);
  return kind === "source" ? id === String(datastoreId) : ofEntry === datastoreId;
}

function describe(
  { row, thing }: Made,
  agents: ReadonlyMap<string, string>,
  threads: ReadonlyMap<string, Thread>,
  databases: NamingDatabases,
): AgentChange {
  const { id, time, actionId, actorId, callerName, runId } = row;
  const thread = threads.get(runId ?? "");
  return {
    id,
    time,
    actionId,
    isFromOutside: row.isFromOutside === 1,
    actorName: callerName ?? agents.get(actorId ?? "") ?? null,
    ...(thing?.formerName !== undefined && { formerName: thing.formerName }),
    ...(thing && { thing: nameChangedThing(thing, databases) }),
    ...(thread && { thread }),
  };
}

function readAgents(actors: QueryConnection): ReadonlyMap<string, string> {
  const agents = actors.all<{ id: string; name: string }>("SELECT id, name FROM agents");
  return new Map(agents.map(({ id, name }) => [id, name]));
}
