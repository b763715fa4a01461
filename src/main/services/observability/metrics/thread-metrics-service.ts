import type Database from "better-sqlite3";
import type { ThreadActivityFeed } from "../../../../../shared/observability/thread-activity-feed.ts";
import type { ThreadCitationMap } from "../../../../../shared/observability/thread-citation-map.ts";
import type {
  ThreadDashboard,
  ThreadQuickStats,
} from "../../../../../shared/observability/thread-dashboard.ts";
import { buildActivityFeed } from "../context/build-activity-feed.ts";
import { buildContextBudget } from "../context/build-context-budget.ts";
import { buildLatestCitationMap } from "../context/build-latest-citation-map.ts";
import { buildLatencyMetrics, emptyLatencyMetrics } from "./build-latency-metrics.ts";
import { buildModelUsage, emptyModelUsage } from "./build-model-usage.ts";
import { buildQuickStats, EMPTY_QUICK_STATS } from "./build-quick-stats.ts";
import { buildTokenMetrics } from "./build-token-metrics.ts";
import { buildToolMetricsFromRows } from "./build-tool-metrics.ts";
import { type MetricsDatabasePaths, MetricsDatabases } from "./metrics-databases.ts";
import { queryEarlierAttempts } from "./query-earlier-attempts.ts";
import { queryRunAggregates } from "./query-run-aggregates.ts";
import { queryModelLatencies, queryStepAggregates } from "./query-step-aggregates.ts";
import { queryMessageCount, queryThreadTitle } from "./query-thread.ts";
import { queryToolBreakdown, queryToolCallCount } from "./query-tool-breakdown.ts";
import { querySteps } from "./step-figures.ts";

/** Tells what a conversation took, how long, and what it rests on. It owns no data. */
export class ThreadMetricsService {
  readonly #databases: MetricsDatabases;
  /** Whoever shows a conversation asks again and again. */
  readonly #dashboards = new Map<string, ThreadDashboard>();
  #version = "";

  constructor(paths: MetricsDatabasePaths) {
    this.#databases = new MetricsDatabases(paths);
  }

  getQuickStats(threadId: string): ThreadQuickStats {
    return this.getDashboard(threadId).quickStats;
  }

  getDashboard(threadId: string): ThreadDashboard {
    const db = this.#databases.ensureDb();
    if (!db) return describeNothing(threadId);
    const version = this.#databases.readVersion(db);
    if (version !== this.#version) this.#dashboards.clear();
    this.#version = version;
    const dashboard = this.#dashboards.get(threadId) ?? this.#buildDashboard(db, threadId);
    this.#dashboards.set(threadId, dashboard);
    return dashboard;
  }

  getCitationMap(threadId: string): ThreadCitationMap | undefined {
    const db = this.#databases.ensureDb();
    return db && buildLatestCitationMap(this.#databases, db, threadId);
  }

  /** Reads all that was ever said and done: not for the main thread. */
  getActivityFeed(threadId: string): ThreadActivityFeed {
    return buildActivityFeed(this.#databases.ensureDb(), threadId);
  }

  /** Lets go of the databases until somebody asks again. */
  close(): void {
    this.#databases.close();
    this.#dashboards.clear();
  }

  #buildDashboard(db: Database.Database, threadId: string): ThreadDashboard {
    const databases = this.#databases;
    const steps = querySteps(db, threadId);
    const earlierAttempts = queryEarlierAttempts(databases, db, threadId, steps);
    const aggregates = queryStepAggregates(steps, earlierAttempts);
    const latencies = queryModelLatencies(steps);
    const runs = queryRunAggregates(databases, db, threadId);
    const tools = queryToolBreakdown(databases, db, threadId);
    const contextBudget = buildContextBudget(databases, db, threadId);
    const citationMap = buildLatestCitationMap(databases, db, threadId);
    return {
      threadId,
      threadTitle: queryThreadTitle(db, threadId),
      lastUpdated: Date.now(),
      quickStats: buildQuickStats({
        steps: aggregates,
        runs,
        latencies,
        messageCount: queryMessageCount(db, threadId),
        toolCallCount: queryToolCallCount(tools),
      }),
      tokens: buildTokenMetrics(threadId, aggregates, runs.totalCost),
      latency: buildLatencyMetrics(threadId, latencies, runs, tools),
      models: buildModelUsage(threadId, steps, earlierAttempts),
      tools: buildToolMetricsFromRows(threadId, tools),
      ...(contextBudget && { contextBudget }),
      ...(citationMap && { citationMap }),
    };
  }
}

function describeNothing(threadId: string): ThreadDashboard {
  return {
    threadId,
    threadTitle: "",
    lastUpdated: Date.now(),
    quickStats: { ...EMPTY_QUICK_STATS },
    tokens: buildTokenMetrics(threadId, queryStepAggregates([]), 0),
    latency: emptyLatencyMetrics(threadId),
    models: emptyModelUsage(threadId),
    tools: buildToolMetricsFromRows(threadId, []),
  };
}
