/*
 * Writes one row into `usage_tracking` for each recorded model call, and answers questions by
 * summing those rows. A row carries the local midnight that began its day as `period_start`: a day
 * is found by equality with it, a month by all midnights from its first on. Recording and the
 * daily sums log a failure and go on, and the quota check builds on those sums. Costs are stored
 * in millionths of a dollar, while `getSpending` gives dollars.
 */
import type { Spending, SpendingShare } from "../../../../../shared/agent/spending.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ActorType } from "../../../database/context/execution-context-state.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { localDayOf, startOfMonth } from "./local-day.ts";

/** One call of a model. */
export interface ModelUsage {
  readonly actorType: ActorType;
  readonly actorId: string;
  readonly provider: string;
  readonly model: string;
  readonly inputTokens: number;
  readonly outputTokens: number;
  /** In millionths of a US dollar. */
  readonly estimatedCostMicros?: number;
}

export interface DailyUsage {
  readonly totalInputTokens: number;
  readonly totalOutputTokens: number;
  readonly totalCalls: number;
  readonly totalEstimatedCostMicros: number;
}

/**
 * Null and a missing field both mean no limit, while 0 is reached before the first call.
 */
export interface QuotaLimits {
  readonly maxDailyCalls?: number | null;
  readonly maxDailyTokens?: number | null;
}

export interface QuotaState {
  readonly callsExceeded: boolean;
  readonly tokensExceeded: boolean;
  readonly currentCalls: number;
  readonly currentTokens: number;
}

/**
 * Takes the place of sums that can't be read, so a failed read looks like a day without calls.
 */
const NO_USAGE: DailyUsage = {
  totalInputTokens: 0,
  totalOutputTokens: 0,
  totalCalls: 0,
  totalEstimatedCostMicros: 0,
};

/** Keeps which models everybody has used, day by day. Recording never fails: a call isn't lost with its record. */
export class UsageTracker {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.usage-tracker");
  readonly #database: DatabaseAPI;

  constructor(database: DatabaseAPI) {
    this.#database = database;
  }

  async recordUsage(usage: ModelUsage): Promise<void> {
    // The day is that of the recording: a call begun at 23:59 and settled at 0:01 counts for the
    // new day.
    const now = Date.now();
    const { start, end } = localDayOf(now);
    try {
      // The placeholders are filled by name from the fields of `usage`, so a renamed field needs
      // its placeholder renamed, too. The database is fetched inside the try, so a failure to get
      // it is logged like a failed insert.
      await writeWithoutStalling(
        () => this.#database.get("actors.db"),
        (actors) =>
          actors.run(
            `INSERT INTO usage_tracking (
               actor_type, actor_id, provider, model, input_tokens, output_tokens, estimated_cost_micros,
               period_start, period_end, call_count, created_at, updated_at
             ) VALUES (
               :actorType, :actorId, :provider, :model, :inputTokens, :outputTokens, :estimatedCostMicros,
               :start, :end, 1, :now, :now
             )`,
            { ...usage, estimatedCostMicros: usage.estimatedCostMicros ?? 0, start, end, now },
          ),
      );
    } catch (error) {
      // Not thrown on, because `ModelExpenses` awaits the record before it gives the cost of a
      // call that is already made.
      this.#logger.error("Failed to record usage", { error: messageOf(error), params: usage });
    }
  }

  async getDailyUsage(actorType: ActorType, actorId: string): Promise<DailyUsage> {
    try {
      // SQLite's total() gives 0 where no row matches, unlike sum(), which gives null.
      const sums = this.#database.get("actors.db").get<DailyUsage>(
        `SELECT total(input_tokens) AS totalInputTokens, total(output_tokens) AS totalOutputTokens,
           total(call_count) AS totalCalls, total(estimated_cost_micros) AS totalEstimatedCostMicros
         FROM usage_tracking WHERE actor_type = ? AND actor_id = ? AND period_start = ?`,
        actorType,
        actorId,
        localDayOf(Date.now()).start,
      );
      return sums ?? NO_USAGE;
    } catch (error) {
      this.#logger.error("Failed to get daily usage", { error: messageOf(error), actorType, actorId });
      return NO_USAGE;
    }
  }

  /** Of everybody, today and in this month. */
  getSpending(): Spending {
    const now = Date.now();
    const month = startOfMonth(now);
    // GROUP BY 1, 2 means the first two columns, so `columns` must name exactly two. It goes into
    // the SQL as it stands and must stay a constant text. Models without a cost tie at 0 and are
    // then ordered by tokens.
    const share = <Key extends string>(columns: string) =>
      this.#database.get("actors.db").all<SpendingShare & Readonly<Record<Key, string>>>(
        `SELECT ${columns}, total(estimated_cost_micros) / 1e6 AS costUsd,
           total(input_tokens + output_tokens) AS totalTokens
         FROM usage_tracking WHERE period_start >= ? GROUP BY 1, 2 ORDER BY costUsd DESC, totalTokens DESC`,
        month,
      );
    const byModel = share<"provider" | "model">("provider, model");
    const byActor = share<"actorType" | "actorId">("actor_type AS actorType, actor_id AS actorId");
    const today = this.#database
      .get("actors.db")
      .get<{ costUsd: number }>(
        "SELECT total(estimated_cost_micros) / 1e6 AS costUsd FROM usage_tracking WHERE period_start = ?",
        localDayOf(now).start,
      );
    // Each row of the month falls into one model group, so the groups add up to the whole month.
    const monthUsd = byModel.reduce((sum, { costUsd }) => sum + costUsd, 0);
    return { todayUsd: today?.costUsd ?? 0, monthUsd, byModel, byActor };
  }

  /** Only tells; whoever asks decides. */
  async checkQuota(
    actorType: ActorType,
    actorId: string,
    { maxDailyCalls, maxDailyTokens }: QuotaLimits,
  ): Promise<QuotaState> {
    // A limit counts as exceeded once it is reached: after 1 call, a limit of 1 gives true and a
    // limit of 2 gives false.
    const usage = await this.getDailyUsage(actorType, actorId);
    const currentCalls = usage.totalCalls;
    const currentTokens = usage.totalInputTokens + usage.totalOutputTokens;
    return {
      callsExceeded: currentCalls >= (maxDailyCalls ?? Number.POSITIVE_INFINITY),
      tokensExceeded: currentTokens >= (maxDailyTokens ?? Number.POSITIVE_INFINITY),
      currentCalls,
      currentTokens,
    };
  }
}
