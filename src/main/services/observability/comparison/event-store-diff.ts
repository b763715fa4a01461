/*
 * Compares two runs that are named by their correlation ids. The events of both are read once and
 * feed the split by type, the cost and, where receipts do not serve, the order of tool calls; the
 * duration comes from a separate lookup of each run's operation. Each delta is A minus B, so a
 * positive one means that A took more, and null means that at least one side is not known.
 */
import type Database from "better-sqlite3";
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import { areStepsKnown } from "../../../../../shared/agent/are-steps-known.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryEventDto } from "../../event-store/event-records.ts";
import { EventStoreReader } from "../../event-store/event-store-reader.ts";
import type { StoredEvent } from "../../event-store/event-store-row.ts";
import { parseEventStoreRow } from "../../event-store/parse-event-store-row.ts";
import type { ReceiptStore } from "../../receipts/receipt-store.ts";
import { bucketByType } from "./bucket-by-type.ts";
import type { DiffRunsRequest, RunDiffResult } from "./diff-runs.ts";
import {
  computeTrajectoryDivergence,
  extractTrajectoryFromEvents,
  extractTrajectoryFromReceipt,
} from "./run-trajectory.ts";

/** A run's events and its id. */
interface StoredRun {
  readonly id: string;
  readonly events: readonly StoredEvent[];
}

/** Holds two runs of agents against each other: what happened, what they called, what they took. */
export class EventStoreDiff {
  readonly #events: EventStoreReader;
  readonly #receipts: Pick<ReceiptStore, "get"> | undefined;

  constructor(connection: Database.Database, receipts?: Pick<ReceiptStore, "get">) {
    this.#events = new EventStoreReader(connection);
    this.#receipts = receipts;
  }

  async diff({ runA, runB, includePayloads = false }: DiffRunsRequest): Promise<RunDiffResult> {
    const a = { id: runA, events: this.#events.getEventsByCorrelation(runA) };
    const b = { id: runB, events: this.#events.getEventsByCorrelation(runB) };
    const { onlyInA, onlyInB, commonByType } = bucketByType(a.events, b.events);
    // The payload is emptied and not left out, so data is an object in either case. Without
    // includePayloads a caller learns which events differ, but not what they hold.
    const toDto = (event: StoredEvent): QueryEventDto => {
      const dto = parseEventStoreRow(event);
      return includePayloads ? dto : { ...dto, data: {} };
    };
    return {
      onlyInA: onlyInA.map(toDto),
      onlyInB: onlyInB.map(toDto),
      commonByType,
      costDelta: subtract(sumCost(a.events), sumCost(b.events)),
      durationDeltaMs: subtract(this.#measure(runA), this.#measure(runB)),
      trajectoryDivergenceStep: await this.#findDivergence(a, b),
      areStepsKnown: [a, b].every(({ events }) => areStepsKnown(events.map(parseEventStoreRow))),
    };
  }

  /** Receipts are the better record, but only where both runs have one. */
  async #findDivergence(a: StoredRun, b: StoredRun): Promise<number | null> {
    // Without a store both are undefined and the events decide. One receipt alone is not used: it
    // lists action ids while events list tool names, so a mixed pair could part where the runs do
    // not.
    const [receiptA, receiptB] = await Promise.all([a, b].map(({ id }) => this.#receipts?.get(id)));
    if (receiptA && receiptB) {
      return computeTrajectoryDivergence({
        trajectoryA: extractTrajectoryFromReceipt(receiptA.toRecord()),
        trajectoryB: extractTrajectoryFromReceipt(receiptB.toRecord()),
      });
    }
    return computeTrajectoryDivergence({
      trajectoryA: extractTrajectoryFromEvents(a.events),
      trajectoryB: extractTrajectoryFromEvents(b.events),
    });
  }

  /** Nothing for a run that has not ended. */
  #measure(runId: string): number | null {
    const run = this.#events.getOperation(runId);
    // The times are checked against null, so that 0 still counts as a time. A stored duration goes
    // before the difference of the two, which for 1000 and 1300 would be 300.
    if (!run || run.started_at === null || run.completed_at === null) return null;
    return run.duration_ms ?? run.completed_at - run.started_at;
  }
}

/** Nothing where no event tells of a cost. */
function sumCost(events: readonly StoredEvent[]): number | null {
  // Only completed executions count, and where a run has several of them, their costs are added
  // up.
  const costs = events
    .filter(({ type }) => type === AgentRunEventType.EXECUTION_COMPLETED)
    .flatMap(({ data }) => {
      const payload = parseRecord(data) ?? {};
      const told = [payload["kestrune.run.total_cost_usd"], payload.cost];
      // The first key that holds a number wins, so an event with both is counted once. A cost of 0
      // is kept by ??, while an event without a number turns into an empty list, which flatMap
      // drops.
      return told.find((cost) => typeof cost === "number" && !Number.isNaN(cost)) ?? [];
    }) as number[];
  // The length check is needed because reduce has no start value here and would throw on an empty
  // list.
  return costs.length > 0 ? costs.reduce((sum, cost) => sum + cost) : null;
}

/**
 * An unknown side makes the difference unknown: 0.5 against null gives null, not 0.5.
 */
const subtract = (a: number | null, b: number | null): number | null =>
  a === null || b === null ? null : a - b;
