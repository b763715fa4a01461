/*
 * Ends the agent runs that the event store still lists as unfinished. For each, the stored events
 * are read page by page and rebuilt into a configuration and a result, from which a failure event
 * and then a receipt are made. Runs are handled one after the other.
 */
import type Database from "better-sqlite3";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { EventBlobReader } from "../../event-store/event-blob-reader.ts";
import type { QueryEventDto } from "../../event-store/event-records.ts";
import { EventStoreQuery } from "../../event-store/event-store-query.ts";
import { EventStoreReader } from "../../event-store/event-store-reader.ts";
import { restorePayloads } from "../../event-store/restore-payloads.ts";
import { buildRunReceipt } from "../../receipts/build-run-receipt.ts";
import type { ReceiptStore } from "../../receipts/receipt-store.ts";
import { KestruneBusIntegration } from "./kestrune-bus-integration.ts";
import { rebuildRun, TELLING_EVENT_TYPES } from "./rebuild-run.ts";

interface RunRecords {
  /** To the event store. */
  readonly connect: () => Database.Database;
  readonly eventBus: CentralEventBus;
  /**
   * Without a receipt store, runs still get their end in the event store.
   */
  readonly receiptStore?: Pick<ReceiptStore, "getSummary" | "save"> | undefined;
}

const PAGE_EVENTS = 1_000;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.interrupted-runs");

/**
 * Gives the runs an end that the application did not live to see, and a receipt of what they had done by then. To be
 * called before any of them is tried again.
 */
export async function endInterruptedRuns(records: RunRecords, startedBefore: number): Promise<void> {
  const reader = new EventStoreReader(records.connect());
  for (const { correlation } of reader.getUnfinishedOperations("agent.execution", startedBefore)) {
    // Caught for each run by itself, so one that can't be rebuilt or saved doesn't keep the others
    // from their end.
    try {
      await endRun(correlation, records);
    } catch (error) {
      logger.warn("An interrupted run has no receipt", { executionId: correlation, error: messageOf(error) });
    }
  }
}

async function endRun(executionId: string, { connect, eventBus, receiptStore }: RunRecords): Promise<void> {
  const run = rebuildRun(readEvents(connect(), executionId));
  // Events that don't make up a run leave nothing to end, and nothing is published.
  if (!run) return;
  const { config, result, endedAt } = run;
  const { runId, agentId, refs } = config;
  const receipt = await receiptStore?.getSummary(runId);
  // It was not cut off: most likely it waits for an answer.
  if (receipt && receipt.startedAt >= result.state.startedAt) return;
  // The ids and refs are those of the former run, so that its end is filed with its other events.
  // Nobody watches it any more, hence no stream events.
  const publisher = new KestruneBusIntegration({
    eventBus,
    executionId,
    runId,
    agentId,
    refs,
    publishLegacyStreamEvents: false,
  });
  // Published before the receipt is saved. With a receipt first and a crash in between, the next
  // pass would take the run for one that waits, and it would never end. The duration runs to the
  // rebuilt end, not to the present.
  publisher.publishExecutionFailed({
    error: { message: "The application ended before the run did", code: "INTERRUPTED" },
    stepCount: result.journalSteps.length,
    durationMs: endedAt - result.state.startedAt,
    stopCondition: "interrupted",
  });
  await receiptStore?.save(buildRunReceipt(config, result, endedAt));
}

function readEvents(connection: Database.Database, correlationId: string): QueryEventDto[] {
  const query = new EventStoreQuery(connection);
  const blobReader = new EventBlobReader(connection);
  const events: QueryEventDto[] = [];
  for (let hasMore = true; hasMore; ) {
    const filter = { correlationId, type: TELLING_EVENT_TYPES };
    // The offset is the number of events read so far, so restoring must return one event for each
    // it is given. 2,500 events take three pages, from 0, 1,000 and 2,000.
    const page = query.query({ ...filter, limit: PAGE_EVENTS, offset: events.length });
    events.push(...restorePayloads(page.events, blobReader));
    hasMore = page.hasMore;
  }
  return events;
}
