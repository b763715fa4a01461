/*
 * Stores questions to people as rows of hitl_requests, and answers as rows of hitl_responses. A
 * request starts as pending and is closed by an answer, a cancellation or its expiry; the cards,
 * which are three of its JSON columns, are emptied by the same statement that changes the status.
 * Changes pass through one write method, while reads go straight to the connection. Requests are
 * tied to a thread by their metadata or by the jobs of that thread, so the job tables must exist
 * in the same database. Subclasses share the connection and the protected helpers.
 */
import { randomUUID } from "node:crypto";
import { setImmediate as letOthersWork } from "node:timers/promises";
import type { SerializedContext } from "../../../../../shared/agent/error-notification.ts";
import type {
  HITLRequest,
  HITLRequestStatus,
  HITLRequestType,
  HITLResponse,
} from "../../../../../shared/agent/hitl-request.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { askForRenewal } from "../../../database/overwriting/is-renewed.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { RecordFormat, type StoredRow, withoutSecrets } from "./stored-record.ts";

/**
 * The store itself sets what is left out here, and turns the span of time into a moment.
 */
export type NewHITLRequest = Omit<
  HITLRequest,
  "id" | "status" | "createdAt" | "expiresAt" | "respondedAt"
> & {
  /** Without it, or with 0, the request never expires. */
  readonly expiresInMs?: number;
};

/**
 * Fields that are given must all match; one that is undefined restricts nothing.
 */
export interface HITLQuery {
  readonly executionId?: string;
  readonly status?: HITLRequestStatus;
  readonly type?: HITLRequestType;
  readonly respondToActorId?: string;
  readonly requestedByActorId?: string;
  readonly offset?: number;
  readonly limit?: number;
}

const UNKNOWN: SerializedContext = { contextId: "unknown", actorId: "unknown", actorType: "app" };

const REQUESTS = new RecordFormat<HITLRequest>(
  [
    "requestedBy",
    "respondTo",
    "approvalData",
    "inputData",
    "selectionData",
    "confirmationData",
    "costPreviewData",
    "planPreviewData",
    "metadata",
  ],
  { requestedBy: UNKNOWN, respondTo: UNKNOWN },
);
const RESPONSES = new RecordFormat<HITLResponse>(["respondedBy", "data"], { respondedBy: UNKNOWN });

/**
 * Only these fixed texts get into the SQL, whereas the values are bound. Offset and limit have no
 * entry, as they don't decide which requests match.
 */
const CONDITIONS = {
  executionId: "execution_id = @executionId",
  status: "status = @status",
  type: "type = @type",
  respondToActorId: "respond_to ->> '$.actorId' = @respondToActorId",
  requestedByActorId: "requested_by ->> '$.actorId' = @requestedByActorId",
} as const satisfies Partial<Record<keyof HITLQuery, string>>;

/**
 * Columns that are emptied once a request is no longer pending. The data for inputs, selections
 * and confirmations stays.
 */
const CARDS = ["approval_data", "cost_preview_data", "plan_preview_data"];

// A card can quote what is deleted later, so it lives as long as its question.
const SET_STATUS = `
  UPDATE hitl_requests SET status = @status, responded_at = coalesce(@respondedAt, responded_at),
    ${CARDS.map((card) => `${card} = CASE @status WHEN 'pending' THEN ${card} END`).join(", ")}`;

/**
 * The coalesce finds rows with at least one card left. A row that was emptied no longer matches,
 * so repeated runs come to an end, at most 100 rows at a time.
 */
const FORGET_CARDS = `
  UPDATE hitl_requests SET ${CARDS.map((card) => `${card} = NULL`).join(", ")}
  WHERE rowid IN (
    SELECT rowid FROM hitl_requests WHERE status <> 'pending' AND coalesce(${CARDS.join(", ")}) IS NOT NULL
    LIMIT 100)`;

/**
 * Counted for each run, so that one with very many questions doesn't push out those of the others.
 */
const REQUESTS_PER_RUN = 100;

/**
 * The brackets matter: users of this text append further conditions with AND, which would
 * otherwise bind to the second half only. Both expressions are spelled as in the indexes of
 * assistant_jobs.
 */
export const JOBS_OF_THREAD = "(input ->> '$.threadId' = @threadId OR metadata ->> '$.threadId' = @threadId)";

/**
 * A run goes by the executionId in its job's metadata. If that is missing or empty, nullif and
 * coalesce lead to the id of the job.
 */
const RUNS_OF_THREAD = `
  SELECT coalesce(nullif(metadata ->> '$.executionId', ''), id) AS id FROM assistant_jobs
  WHERE ${JOBS_OF_THREAD}`;

// Questions about single actions are filed under their invocation, and name the run.
const REQUESTS_OF_THREAD = `
  WITH runs AS (${RUNS_OF_THREAD}), asked AS (
    SELECT id, row_number() OVER (
      PARTITION BY coalesce(metadata ->> '$.runExecutionId', execution_id) ORDER BY created_at DESC, rowid DESC
    ) AS place
    FROM hitl_requests
    WHERE metadata ->> '$.threadId' = @threadId
      OR execution_id IN (SELECT id FROM runs) OR metadata ->> '$.runExecutionId' IN (SELECT id FROM runs)
  )
  SELECT * FROM hitl_requests WHERE id IN (SELECT id FROM asked WHERE place <= ${REQUESTS_PER_RUN})
  ORDER BY created_at DESC, rowid DESC`;

/** Keeps what people were asked, and what they answered. */
export class HITLStore {
  protected readonly connection: QueryConnection;

  constructor(connection: QueryConnection) {
    this.connection = connection;
  }

  async createRequest({ expiresInMs, ...fields }: NewHITLRequest): Promise<HITLRequest> {
    // Read once, so that the expiry counts from the very moment that is stored: created at 1000
    // with expiresInMs 500, a request expires at 1500. With 0 the spread below adds nothing, and
    // expires_at stays empty.
    const createdAt = Date.now();
    const threadId = this.#findThread(fields);
    const request: HITLRequest = {
      ...fields,
      ...(threadId !== undefined && { metadata: { ...fields.metadata, threadId } }),
      id: randomUUID(),
      status: "pending",
      createdAt,
      ...(expiresInMs && { expiresAt: createdAt + expiresInMs }),
    };
    // Only the stored row goes through withoutSecrets; the caller gets the request with its fields
    // as they were given.
    await this.insert("hitl_requests", withoutSecrets(REQUESTS.toRow(request)));
    return request;
  }

  async getRequest(id: string): Promise<HITLRequest | undefined> {
    const row = this.connection.get<StoredRow>("SELECT * FROM hitl_requests WHERE id = ?", id);
    return row && REQUESTS.toRecord(row);
  }

  /** The newest first. */
  async queryRequests(query: HITLQuery): Promise<HITLRequest[]> {
    // A limit of 0 means no limit. SQLite takes a negative LIMIT for that, and knows no OFFSET
    // without a LIMIT, hence the -1 below.
    const { offset = 0, limit = 0 } = query;
    return this.connection
      .all<StoredRow>(
        `SELECT * FROM hitl_requests WHERE ${this.buildHITLConditions(query)}
         ORDER BY created_at DESC, rowid DESC LIMIT @limit OFFSET @offset`,
        { ...query, offset, limit: limit || -1 },
      )
      .map((row) => REQUESTS.toRecord(row));
  }

  async countRequests(query: HITLQuery): Promise<number> {
    const sql = `SELECT count(*) AS count FROM hitl_requests WHERE ${this.buildHITLConditions(query)}`;
    return this.connection.get<{ count: number }>(sql, { ...query })?.count ?? 0;
  }

  getRequestsByExecution(executionId: string): Promise<HITLRequest[]> {
    return this.queryRequests({ executionId });
  }

  /** What was asked during a thread's runs, of each the newest. The newest first. */
  async getRequestsByThread(threadId: string): Promise<HITLRequest[]> {
    return this.connection
      .all<StoredRow>(REQUESTS_OF_THREAD, { threadId })
      .map((row) => REQUESTS.toRecord(row));
  }

  async updateRequestStatus(
    id: string,
    status: HITLRequestStatus,
    respondedAt?: number,
  ): Promise<HITLRequest> {
    // Changes and reads the row in one statement. Unlike #closePending it doesn't ask for the
    // present status. Without respondedAt, null is bound, and the coalesce in SET_STATUS keeps the
    // time that is there.
    const row = await this.write((connection) =>
      connection.get<StoredRow>(`${SET_STATUS} WHERE id = @id RETURNING *`, {
        id,
        status,
        respondedAt: respondedAt ?? null,
      }),
    );
    if (!row) throw new Error(`HITL request ${id} not found`);
    return REQUESTS.toRecord(row);
  }

  /** Stores the one answer that a request can have. What was withdrawn meanwhile has none. */
  async createResponse(response: HITLResponse): Promise<HITLResponse> {
    const { requestId, respondedAt } = response;
    // The check, the answer and the new status belong in one write. Otherwise a request could be
    // cancelled between the check and the insert, or have an answer and still be pending.
    await this.write((connection) => {
      const request = connection.get<{ status: HITLRequestStatus }>(
        "SELECT status FROM hitl_requests WHERE id = ?",
        requestId,
      );
      if (!request) throw new Error(`HITL request ${requestId} not found`);
      if (request.status !== "pending") throw new Error(describeClosed(requestId, request.status));
      const row = withoutSecrets(RESPONSES.toRow(response));
      connection.run(connection.compose.insertInto("hitl_responses").values(row));
      // This also empties the cards, as the new status isn't pending.
      connection.run(`${SET_STATUS} WHERE id = @requestId`, { requestId, status: "responded", respondedAt });
    });
    return response;
  }

  async getResponse(requestId: string): Promise<HITLResponse | undefined> {
    const row = this.connection.get<StoredRow>(
      "SELECT * FROM hitl_responses WHERE request_id = ?",
      requestId,
    );
    // SQLite has no booleans: accepted comes back as 1 or 0 and is turned into true or false here.
    return row && { ...RESPONSES.toRecord(row), accepted: row.accepted === 1 };
  }

  /** Gives how many requests were still waiting, as do the next ones. */
  async cancelRequestsByExecution(executionId: string): Promise<number> {
    return this.#closePending("cancelled", "execution_id = @executionId", { executionId });
  }

  async expireRequests(): Promise<number> {
    // A request without expires_at is never hit, since a comparison with NULL isn't true. One that
    // expires at 1500 is closed from 1500 on.
    return this.#closePending("expired", "expires_at <= @now", { now: Date.now() });
  }

  /** Whether the request was still waiting. One that was answered stays so. */
  async closeRequest(id: string, status: "cancelled" | "expired"): Promise<boolean> {
    return (await this.#closePending(status, "id = @id", { id })) > 0;
  }

  /** Earlier versions have kept the cards of closed requests. */
  async forgetClosedCards(): Promise<void> {
    const forgetSome = (connection: QueryConnection) => {
      const { changes } = connection.run(FORGET_CARDS);
      // Asked for within the same write, and only if rows were emptied, so the last round, which
      // finds none, doesn't ask.
      if (changes > 0) askForRenewal(connection.raw);
      return changes;
    };
    // The store can be closed while others work between two rounds, so each round first looks
    // whether the connection is open.
    while (this.connection.raw.open && (await this.write(forgetSome)) > 0) await letOthersWork();
  }

  /** The requests of single actions that are still pending. */
  async findPendingActionRequests(): Promise<HITLRequest[]> {
    return this.connection
      .all<StoredRow>(
        "SELECT * FROM hitl_requests WHERE status = 'pending' AND metadata ->> '$.actionId' IS NOT NULL",
      )
      .map((row) => REQUESTS.toRecord(row));
  }

  #closePending(status: HITLRequestStatus, condition: string, values: StoredRow): Promise<number> {
    // The status is checked by the UPDATE itself, so a request that was answered just before is
    // left alone and not counted. The null for respondedAt leaves responded_at as it is.
    const sql = `${SET_STATUS} WHERE status = 'pending' AND ${condition}`;
    return this.change(sql, { ...values, status, respondedAt: null });
  }

  /** Assistants outside have no jobs, and name their conversation themselves. */
  #findThread({ executionId, metadata }: Pick<HITLRequest, "executionId" | "metadata">): string | undefined {
    // A thread named in the metadata comes before that of the job. The job is looked up by
    // runExecutionId if there is one, because the executionId of a question about a single action
    // is that of its invocation.
    if (typeof metadata?.threadId === "string") return metadata.threadId;
    const sql = `SELECT coalesce(input ->> '$.threadId', metadata ->> '$.threadId') AS threadId
      FROM assistant_jobs WHERE id = ?`;
    const job = this.connection.get<{ threadId: string | null }>(
      sql,
      metadata?.runExecutionId ?? executionId,
    );
    return job?.threadId ?? undefined;
  }

  /** What a page and its total have in common. The values are bound by their fields' names. */
  protected buildHITLConditions(query: HITLQuery): string {
    const given = Object.entries(CONDITIONS).filter(
      ([field]) => query[field as keyof HITLQuery] !== undefined,
    );
    return given.map(([, condition]) => condition).join(" AND ") || "TRUE";
  }

  /** All of it or nothing. */
  protected write<Result>(work: (connection: QueryConnection) => Result): Promise<Result> {
    return writeWithoutStalling(() => this.connection, work);
  }

  /** Gives the number of rows that it touched. */
  protected change(sql: string, ...parameters: readonly unknown[]): Promise<number> {
    return this.write((connection) => connection.run(sql, ...parameters).changes);
  }

  protected async insert(table: string, row: StoredRow): Promise<void> {
    await this.write((connection) => connection.run(connection.compose.insertInto(table).values(row)));
  }
}

export function describeClosed(requestId: string, status: HITLRequestStatus): string {
  return `HITL request ${requestId} is already ${status}`;
}
