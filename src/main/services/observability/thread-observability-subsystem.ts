/*
 * Connects the channels of the configuration to the code that reads a conversation's figures. On
 * initialize it settles the database paths, creates the metrics service and registers one handler
 * for each channel. A request then passes through #answer, which takes out the thread id, checks
 * that the service exists and calls the reader given for that channel. The service is the shared
 * state: closeDatabases closes it but keeps it, whereas cleanup also drops it.
 */
import { join } from "node:path";
import { ObservabilityIpcChannel } from "../../../../shared/channels/observability.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import type { ChannelAnswer, ChannelName } from "../../interfaces/SubSystem/base/ipc-handler.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { readActivityFeed } from "./context/read-activity-feed.ts";
import type { MetricsDatabasePaths } from "./metrics/metrics-databases.ts";
import { ThreadMetricsService } from "./metrics/thread-metrics-service.ts";
import { threadObservabilityChannelConfig } from "./thread-observability-channel-config.ts";

type Channels = typeof threadObservabilityChannelConfig;

/** Answers what the window asks about the runs of a conversation. */
export class ThreadObservabilitySubsystem extends SubSystemBaseClass<Channels> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.observability");
  /**
   * Overrides for single databases; #resolvePaths fills in the rest.
   */
  readonly #configuredPaths: Partial<MetricsDatabasePaths>;
  /**
   * Undefined before initialize and after cleanup, when requests are answered with an error.
   */
  #metricsService: ThreadMetricsService | undefined;

  constructor(eventBus: CentralEventBus, configuredPaths: Partial<MetricsDatabasePaths> = {}) {
    super(eventBus, {
      subsystemName: "ObservabilityService",
      channelConfig: threadObservabilityChannelConfig,
    });
    this.#configuredPaths = configuredPaths;
  }

  override async initialize(): Promise<void> {
    this.#logger.info("Initializing ObservabilitySubSystem");
    const paths = this.#resolvePaths();
    // Set before the handlers are registered, so that no request can find a registered handler
    // without a service.
    this.#metricsService = new ThreadMetricsService(paths);
    await super.initialize();
    this.#answer(ObservabilityIpcChannel.QUICK_STATS, "quick-stats", (metrics, threadId) =>
      metrics.getQuickStats(threadId),
    );
    this.#answer(ObservabilityIpcChannel.DASHBOARD, "dashboard", (metrics, threadId) =>
      metrics.getDashboard(threadId),
    );
    this.#answer(ObservabilityIpcChannel.CITATION_MAP, "citation-map", (metrics, threadId) =>
      metrics.getCitationMap(threadId),
    );
    // The feed is read directly from the database files, not through the service. It still goes
    // through #answer, so it too is refused after cleanup.
    this.#answer(ObservabilityIpcChannel.ACTIVITY_FEED, "activity-feed", (_metrics, threadId) =>
      readActivityFeed({ ...paths, threadId }),
    );
    this.#logger.info("ObservabilitySubSystem initialized", { ...paths });
  }

  /** Before the databases are deleted. The next request opens them again. */
  closeDatabases(): void {
    // Does nothing if the service was never created or is already dropped.
    this.#metricsService?.close();
  }

  override async cleanup(): Promise<void> {
    this.#logger.info("Cleaning up ObservabilitySubSystem");
    // Must come before the reference is cleared, or nothing here could close the service any more.
    this.closeDatabases();
    this.#metricsService = undefined;
    await super.cleanup();
  }

  /**
   * The Channel parameter ties the reader's return type to the channel, so a reader that answers
   * with the wrong shape doesn't compile. The name is used only for logging.
   */
  #answer<Channel extends ChannelName<Channels>>(
    channel: Channel,
    name: string,
    read: (metrics: ThreadMetricsService, threadId: string) => ChannelAnswer<Channels, Channel>,
  ): void {
    this.onIpcEvent(channel, (request) => {
      const { threadId } = request as { readonly threadId: string };
      this.#logger.debug(`Handling ${name}`, { threadId });
      // Looked up on each request rather than captured at registration, so a handler that outlives
      // cleanup throws instead of using a closed service.
      if (!this.#metricsService) throw new Error("ObservabilitySubSystem not initialized");
      return read(this.#metricsService, threadId);
    });
  }

  /**
   * Each path falls back on its own: with only jobsDbPath configured, the other three point into
   * the user's database folder.
   */
  #resolvePaths(): MetricsDatabasePaths {
    const locate = (name: string) => join(getCommonUserPath("database"), name);
    const { memoryDbPath, receiptsDbPath, eventstoreDbPath, jobsDbPath } = this.#configuredPaths;
    return {
      memoryDbPath: memoryDbPath ?? locate("memory.db"),
      receiptsDbPath: receiptsDbPath ?? locate("agent-receipts.db"),
      eventstoreDbPath: eventstoreDbPath ?? locate("eventstore.db"),
      jobsDbPath: jobsDbPath ?? locate("jobs.db"),
    };
  }
}
