/*
 * Collects what the runs of one conversation left in the command, job, journal and event stores,
 * and turns it into one list of artifacts. listByThread starts one reader for each source, and
 * each reader fetches records and maps them through projection functions. Every reader runs inside
 * safeProject, which turns a failure into a warning and an empty list, so one broken store can't
 * take the others with it. The joined results are finalized together at the end. The instance
 * keeps only its stores and a logger, so calls don't affect each other.
 */
import { ExternalAgentEventType } from "../../../../../../shared/agent/external-agent-event-type.ts";
import type { ThreadArtifact } from "../../../../../../shared/agent/thread-artifact.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { QueryEventDto, QueryEventsRequest } from "../../../event-store/event-records.ts";
import type { EventStoreQuery } from "../../../event-store/event-store-query.ts";
import type { RunArtifactStore } from "../../jobs/run-artifact-store.ts";
import type { CommandArtifactStore } from "../history/compaction/command-artifact-store.ts";
import type { StepJournalStore } from "../journal/step-journal-store.ts";
import { finalizeThreadArtifacts } from "./finalize-thread-artifacts.ts";
import { projectCitation } from "./projections/project-citation.ts";
import { projectCommandArtifact } from "./projections/project-command-artifact.ts";
import { NOTICE_EVENT_TYPES, projectEventStoreNotice } from "./projections/project-event-store-notice.ts";
import { projectHITLRequest } from "./projections/project-hitl-request.ts";
import { projectJobError } from "./projections/project-job-error.ts";
import { projectOutsideFailure } from "./projections/project-outside-failure.ts";
import { projectOutsideUsage } from "./projections/project-outside-usage.ts";
import { projectReasoningTrace } from "./projections/project-reasoning-trace.ts";
import { projectJournaledToolCalls, projectToolCall } from "./projections/project-tool-call.ts";
import { projectUsageRecord } from "./projections/project-usage-record.ts";

/**
 * Each store may be absent, as when its database doesn't exist yet. Its sources then give empty
 * lists and no warning. The types ask for just the methods that are used, which lets tests pass
 * small fakes.
 */
export interface ThreadArtifactStores {
  readonly commandArtifactStore?: Pick<CommandArtifactStore, "listByThread"> | undefined;
  readonly executionStore?: RunArtifactStore | undefined;
  readonly stepJournalStore?: Pick<StepJournalStore, "iterateToolStepsOfThread"> | undefined;
  readonly eventStoreQuery?: Pick<EventStoreQuery, "query"> | undefined;
  readonly logger?: Pick<NamedLogger, "debug" | "warn">;
}

const EVENTS_PER_PAGE = 100;
/**
 * Should stay a multiple of the page size, since whole pages are read: at 450 the fifth page would
 * still start at offset 400 and bring up to 500 events.
 */
const MAX_EVENTS = 500;

/** Gathers what the runs of a conversation left in several stores. What one store lacks or can't tell is left out. */
export class ThreadArtifactProjector {
  readonly #stores: ThreadArtifactStores;
  readonly #logger: Pick<NamedLogger, "debug" | "warn">;

  constructor(stores: ThreadArtifactStores) {
    this.#stores = stores;
    this.#logger = stores.logger ?? OTelLoggerFactory.getLogger("kestrune.services.agent.thread-artifacts");
  }

  async listByThread({ threadId }: { readonly threadId: string }): Promise<ThreadArtifact[]> {
    // Promise.all keeps the results in the order written here, whichever source ends first. It
    // would reject as soon as one source did, which is why each is wrapped. The names serve only
    // to tell sources apart in the log.
    const sources = await Promise.all([
      this.safeProject("command_artifacts", () => this.projectCommandArtifacts(threadId)),
      this.safeProject("tool_calls", () => this.projectToolCalls(threadId)),
      this.safeProject("journal_tool_calls", () => this.projectJournalToolCalls(threadId)),
      this.safeProject("job_errors", () => this.projectJobErrors(threadId)),
      this.safeProject("hitl_requests", () => this.projectHITLRequests(threadId)),
      this.safeProject("usage_records", () => this.projectUsageRecords(threadId)),
      this.safeProject("reasoning_traces", () => this.projectReasoningTraces(threadId)),
      this.safeProject("citations", () => this.projectCitations(threadId)),
      this.safeProject("eventstore_notices", () => this.projectEventStoreNotices(threadId)),
      this.safeProject("outside_turns", () => this.projectOutsideTurns(threadId)),
    ]);
    // This step stands outside safeProject, so an error in it rejects the whole listing.
    return finalizeThreadArtifacts(sources.flat());
  }

  /**
   * Takes a function and not a promise, so that the work starts within the try and an error thrown
   * at once is caught as well.
   */
  async safeProject(
    sourceName: string,
    work: () => Promise<readonly ThreadArtifact[]>,
  ): Promise<readonly ThreadArtifact[]> {
    try {
      // The await is needed. If the promise were returned as it is, a rejection would pass by the
      // catch and reach Promise.all.
      return await work();
    } catch (error) {
      this.#logger.warn("Thread artifact projection source failed", {
        source: sourceName,
        error: messageOf(error),
      });
      // Whoever gets the list can't tell a failed source from an empty one. Only the log knows.
      return [];
    }
  }

  async projectCommandArtifacts(threadId: string): Promise<ThreadArtifact[]> {
    const commands = await this.#stores.commandArtifactStore?.listByThread({ threadId });
    // An absent store yields undefined, which becomes an empty list. As map also hands over index
    // and array, a projection passed by name like this must not gain an optional second parameter,
    // or it would receive the index.
    return (commands ?? []).map(projectCommandArtifact);
  }

  async projectToolCalls(threadId: string): Promise<ThreadArtifact[]> {
    const calls = await this.#stores.executionStore?.getToolCallsByThread(threadId);
    return (calls ?? []).map(projectToolCall);
  }

  async projectJournalToolCalls(threadId: string): Promise<ThreadArtifact[]> {
    const artifacts: ThreadArtifact[] = [];
    // The steps are walked one after another, and each can give several artifacts or none. If the
    // walk fails midway, what was gathered so far is lost too, since safeProject answers with an
    // empty list.
    for (const step of this.#stores.stepJournalStore?.iterateToolStepsOfThread(threadId) ?? []) {
      artifacts.push(...projectJournaledToolCalls(threadId, step));
    }
    return artifacts;
  }

  async projectJobErrors(threadId: string): Promise<ThreadArtifact[]> {
    const jobs = await this.#stores.executionStore?.getFailedJobsByThread(threadId);
    // A failed job doesn't have to give an artifact. Those for which the projection has nothing to
    // show drop out here.
    return (jobs ?? []).map(projectJobError).filter((artifact) => artifact !== undefined);
  }

  async projectHITLRequests(threadId: string): Promise<ThreadArtifact[]> {
    const requests = await this.#stores.executionStore?.getRequestsByThread(threadId);
    // The thread is handed over beside the request, so the projection doesn't have to find it in
    // the record.
    return (requests ?? []).map((request) => projectHITLRequest(threadId, request));
  }

  async projectUsageRecords(threadId: string): Promise<ThreadArtifact[]> {
    const records = await this.#stores.executionStore?.getUsageByThread(threadId);
    return (records ?? []).map(projectUsageRecord);
  }

  async projectReasoningTraces(threadId: string): Promise<ThreadArtifact[]> {
    const traces = await this.#stores.executionStore?.getReasoningTracesByThread(threadId);
    return (traces ?? []).map(projectReasoningTrace);
  }

  async projectCitations(threadId: string): Promise<ThreadArtifact[]> {
    const citations = await this.#stores.executionStore?.getCitationsByThread(threadId);
    return (citations ?? []).map(projectCitation);
  }

  async projectEventStoreNotices(threadId: string): Promise<ThreadArtifact[]> {
    // Limited to events from the agent itself and to the types that the projection knows. An event
    // of such a type can still turn out to be nothing worth a notice, and is then dropped.
    return this.#readEvents({ source: "agent", type: [...NOTICE_EVENT_TYPES], threadId })
      .map((event) => projectEventStoreNotice(threadId, event))
      .filter((artifact) => artifact !== undefined);
  }

  async projectOutsideTurns(threadId: string): Promise<ThreadArtifact[]> {
    const { TURN_COMPLETED, TURN_FAILED } = ExternalAgentEventType;
    // Here no source is asked for, only the two types that end a turn.
    return this.#readEvents({ type: [TURN_COMPLETED, TURN_FAILED], threadId })
      .map((event) => projectOutsideFailure(threadId, event) ?? projectOutsideUsage(threadId, event))
      .filter((artifact) => artifact !== undefined);
  }

  /**
   * Reads page by page, at offsets 0, 100, 200, 300 and 400, and stops early when the events run
   * out. The filter's own limit and offset, if it had any, would be overridden.
   */
  #readEvents(filter: QueryEventsRequest & { readonly threadId: string }): QueryEventDto[] {
    const found: QueryEventDto[] = [];
    for (let offset = 0; offset < MAX_EVENTS; offset += EVENTS_PER_PAGE) {
      const page = this.#stores.eventStoreQuery?.query({ ...filter, limit: EVENTS_PER_PAGE, offset });
      // Covers both an absent event store and an empty page. Without it, a store that wrongly
      // promised more would be asked again up to the cap.
      if (!page?.events.length) return found;
      found.push(...page.events);
      if (!page.hasMore) return found;
    }
    // Reached only if the fifth page still says that there is more. With 700 events, 500 are
    // returned and the rest is left out, which is normal enough for a debug message.
    this.#logger.debug("Thread artifact eventstore projection reached cap", {
      threadId: filter.threadId,
      maxEvents: MAX_EVENTS,
    });
    return found;
  }
}
