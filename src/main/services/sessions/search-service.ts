/*
 * Answers requests about searches, records searches, clicks and success signals, and publishes
 * events about them. The storage belongs to the session service, whose `initialize` also
 * initializes it; this class only borrows it. Tracking writes to the storage first, then reports
 * activity to the session service, which restarts its idle timer, and then publishes the tracking
 * event. A timer clears out the cache at intervals between `initialize` and `cleanup`.
 */
import { SearchEventType, SearchIpcChannel, WidgetIpcChannel } from "../../../../shared/channels/sessions.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { directResponsesOf } from "../../interfaces/SubSystem/base/direct-responses.ts";
import type {
  ChannelAnswer,
  ChannelName,
  ChannelRequest,
} from "../../interfaces/SubSystem/base/ipc-handler.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import { reportFailedStart } from "./report-failed-start.ts";
import { searchChannelConfig } from "./search-channel-config.ts";
import type { SearchContext } from "./search-text.ts";
import type { PopularSearch } from "./session-records.ts";
import type { SessionService } from "./session-service.ts";
import type { SessionStorage } from "./session-storage.ts";

export interface SearchServiceOptions {
  /**
   * Milliseconds between two cleanups.
   */
  readonly cacheCleanupInterval: number;
  /**
   * Handed to the storage with each list of results that `cacheSearchResults` stores.
   */
  readonly defaultCacheTTL: number;
}

/**
 * The request types follow from the schemas in the channel configuration, so they cannot drift
 * away from what is checked there.
 */
type Channels = typeof searchChannelConfig;
type TrackSearchRequest = ChannelRequest<Channels, typeof SearchIpcChannel.TRACK_SEARCH>;
type TrackClickRequest = ChannelRequest<Channels, typeof SearchIpcChannel.TRACK_CLICK>;
type TrackSuccessRequest = ChannelRequest<Channels, typeof SearchIpcChannel.TRACK_SUCCESS>;

export interface TrackedSearch {
  readonly searchId: string;
  readonly cached: boolean;
  /**
   * Present only when `cached` is true; it may be an empty list.
   */
  readonly results?: readonly unknown[];
}

export interface SearchInsights {
  readonly successRate: number;
  readonly deadEndQueries: readonly string[];
  readonly popularSearches: readonly PopularSearch[];
  readonly similarQueries: readonly string[];
  readonly suggestions: readonly string[];
  /** Of the popular ones. */
  readonly totalSearches: number;
  readonly topQueries: readonly PopularSearch[];
}

const NAME = "search-service";
const VERSION = "2.0.0";
/**
 * A cleanup every hour (3,600,000 milliseconds) and 300,000 as lifetime for cached results.
 */
const DEFAULT_OPTIONS: SearchServiceOptions = {
  cacheCleanupInterval: 60 * 60 * 1000,
  defaultCacheTTL: 5 * 60 * 1000,
};
const SUCCESS_RATE = 0.75;
const DEFAULT_CONFIDENCE = 0.5;
/**
 * Stands in for a limit that is missing or 0, and caps the popular queries in the insights.
 */
const LISTED = 10;
const EARLIER_SEARCHES = 100;
const POPULAR_DAYS = 7;
const INSIGHT_DAYS = 30;

/**
 * The type demands a message for each widget channel, so a channel added without one does not
 * compile. The handlers throw these texts as errors.
 */
const RETIRED: Readonly<Record<(typeof WidgetIpcChannel)[keyof typeof WidgetIpcChannel], string>> = {
  [WidgetIpcChannel.GET_TIMELINE]: "Timeline widget fetch is disabled (legacy DataGrid).",
  [WidgetIpcChannel.GET_DATASTORE_ROOT]: "Datastore root widget fetch is disabled (legacy DataGrid).",
  [WidgetIpcChannel.GET_DATASTORE_FOCUS]: "Datastore focus widget fetch is disabled (legacy DataGrid).",
  [WidgetIpcChannel.GET_BLOCK_DATE_RANGE]: "Block date range widget is disabled (legacy database).",
  [WidgetIpcChannel.GET_FOCUS]: "Focus widget fetch is disabled (legacy DataGrid).",
  [WidgetIpcChannel.DB_SEARCH]: "Database search widget fetch is disabled (legacy DataGrid).",
};

const responses = directResponsesOf(NAME);

/** Remembers what was searched for and opened, and tells what that was. */
export class SearchService extends SubSystemBaseClass<Channels> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.search");
  readonly #sessionService: SessionService;
  readonly #storage: SessionStorage;
  readonly #options: SearchServiceOptions;
  /**
   * Undefined until the start. Clearing an undefined timer does nothing, so `cleanup` also works
   * without one.
   */
  #cleanupTimer: NodeJS.Timeout | undefined;

  constructor(
    sessionService: SessionService,
    eventBus: CentralEventBus,
    options: Partial<SearchServiceOptions> = {},
  ) {
    super(eventBus, { subsystemName: NAME, channelConfig: searchChannelConfig });
    this.#sessionService = sessionService;
    // Fetched once, so the session service must exist, with its storage, before this one is
    // created.
    this.#storage = sessionService.getStorage();
    this.#options = { ...DEFAULT_OPTIONS, ...options };
  }

  override async initialize(): Promise<void> {
    try {
      // The base class comes first: `reportFailedStart` publishes only for a service that is
      // initialized, so a failure in this very call is thrown but not published.
      await super.initialize();
      this.#answerRequests();
      // The first cleanup comes after a full interval, not at the start. `unref` lets the process
      // exit while the timer is still waiting.
      this.#cleanupTimer = setInterval(
        () => this.#cleanUpCache(),
        this.#options.cacheCleanupInterval,
      ).unref();
      this.publish(SearchEventType.SERVICE_INITIALIZED, { version: VERSION, timestamp: Date.now() });
    } catch (error) {
      reportFailedStart(this, SearchEventType.SERVICE_ERROR, error);
      // Thrown again so that the caller learns of the failure too, not only the followers of the
      // event.
      throw error;
    }
  }

  /** Leaves the storage open, which belongs to the sessions. */
  override async cleanup(): Promise<void> {
    // Errors are logged and not passed on, so a caller cannot tell from the promise that something
    // failed.
    try {
      clearInterval(this.#cleanupTimer);
      await super.cleanup();
    } catch (error) {
      this.#logger.error("Error during search service shutdown", { error });
    }
  }

  trackSearch({ query, sessionId, context, vaultId }: TrackSearchRequest): TrackedSearch {
    // Only a missing id falls back on the current session, which this call may have to start.
    const session = sessionId ?? this.#sessionService.ensureSession();
    const results = this.#storage.getCachedResults(query, context);
    // An empty list is still a hit; only undefined is a miss.
    const cached = results !== undefined;
    const event = cached ? SearchEventType.CACHE_HIT : SearchEventType.CACHE_MISS;
    this.publish(event, { query, context, timestamp: Date.now() });
    // By now the hit or miss has been published. If storing fails, that event stands alone, with
    // neither activity nor a tracking event after it.
    const searchId = this.#storage.addSearch(query, session, context, vaultId);
    this.#sessionService.recordActivity();
    this.publish(SearchEventType.SEARCH_TRACKED, { searchId, query, context, cached, timestamp: Date.now() });
    // On a miss the key `results` is left out.
    return { searchId, cached, ...(results && { results }) };
  }

  trackClick({ searchId, resultId, resultType, position }: TrackClickRequest): void {
    // A failure here ends the call before activity is recorded or an event goes out.
    this.#storage.addClick(searchId, resultId, resultType, position);
    this.#sessionService.recordActivity();
    this.publish(SearchEventType.CLICK_TRACKED, { searchId, resultId, position, timestamp: Date.now() });
  }

  trackSuccess({ searchId, signal, confidence: given }: TrackSuccessRequest): void {
    const confidence = given || DEFAULT_CONFIDENCE;
    this.#storage.addSuccessSignal(searchId, signal, confidence);
    this.#sessionService.recordActivity();
    this.publish(SearchEventType.SUCCESS_TRACKED, { searchId, signal, confidence, timestamp: Date.now() });
  }

  getSearchInsights(daysBack: number): SearchInsights {
    // At most ten queries, whose counts make up the total: 5, 3 and 2 give 10, whatever else was
    // searched for.
    const popularSearches = this.#storage.getPopularSearches(LISTED, daysBack);
    const insights = {
      successRate: SUCCESS_RATE,
      deadEndQueries: [],
      popularSearches,
      similarQueries: [],
      suggestions: [],
      totalSearches: popularSearches.reduce((sum, { count }) => sum + count, 0),
      topQueries: popularSearches,
    };
    this.publish(SearchEventType.INSIGHTS_GENERATED, { insights, timestamp: Date.now() });
    return insights;
  }

  cacheSearchResults(query: string, results: readonly unknown[], context?: SearchContext): void {
    // `trackSearch` only reads the cache; in this class it is filled here.
    this.#storage.setCachedResults(query, results, context, this.#options.defaultCacheTTL);
  }

  #answerRequests(): void {
    const storage = this.#storage;
    this.#on(SearchIpcChannel.TRACK_SEARCH, "TRACK_SEARCH", (request) => this.trackSearch(request));
    this.#on(SearchIpcChannel.TRACK_CLICK, undefined, (request) => {
      this.trackClick(request);
      // `as const` keeps the literal type `true` that the schema of the answer demands.
      return { success: true as const };
    });
    this.#on(SearchIpcChannel.TRACK_SUCCESS, undefined, (request) => {
      this.trackSuccess(request);
      return { success: true as const };
    });
    this.#on(SearchIpcChannel.GET_RECENT_SEARCHES, undefined, ({ limit, vaultId }) => {
      // Without a current session the id is undefined, which in `readRecentSearches` means
      // searches from all sessions.
      const sessionId = this.#sessionService.getCurrentSession()?.id;
      return { searches: storage.getRecentSearches(limit || LISTED, sessionId, vaultId) };
    });
    this.#on(
      SearchIpcChannel.GET_POPULAR_SEARCHES,
      "GET_POPULAR_SEARCHES",
      ({ limit, daysBack, vaultId }) => ({
        searches: storage.getPopularSearches(limit || LISTED, daysBack || POPULAR_DAYS, vaultId),
      }),
    );
    // Missing and 0 days both become 30.
    this.#on(SearchIpcChannel.GET_INSIGHTS, "GET_INSIGHTS", ({ daysBack }) =>
      this.getSearchInsights(daysBack || INSIGHT_DAYS),
    );
    this.#on(SearchIpcChannel.CLEAR_CACHE, undefined, () => ({ cleared: storage.clearCache() }));
    this.#on(SearchIpcChannel.GET_EARLIER_SEARCHES, "GET_EARLIER_SEARCHES", ({ vaultId, limit }) => ({
      sessions: storage.getEarlierSearches(vaultId, limit || EARLIER_SEARCHES),
    }));
    this.#on(SearchIpcChannel.FORGET_SEARCHES, "FORGET_SEARCHES", (request) => ({
      forgotten: storage.forgetSearches(request),
    }));
    // These bypass `#on`, so the error goes to the base class as it is and is neither logged nor
    // wrapped here.
    for (const channel of Object.values(WidgetIpcChannel)) {
      this.onIpcEvent(channel, () => {
        throw new Error(RETIRED[channel]);
      });
    }
  }

  /** Failures on a channel with a title are logged. */
  #on<Channel extends ChannelName<Channels>>(
    channel: Channel,
    title: string | undefined,
    answer: (request: ChannelRequest<Channels, Channel>) => ChannelAnswer<Channels, Channel>,
  ): void {
    // Turns a thrown error into a failed answer with its message. `answer` has to work
    // synchronously: the rejection of a promise would slip past this `try`.
    this.onIpcEvent(channel, (request) => {
      try {
        return responses.succeed(answer(request));
      } catch (error) {
        if (title) this.#logger.error(`[SearchService] ${title} error`, { error });
        return responses.fail("SEARCH_ERROR", messageOf(error));
      }
    });
  }

  #cleanUpCache(): void {
    // Runs from a timer, where no caller could catch an error.
    try {
      const entriesCleared = this.#storage.cleanupCache();
      // Followers hear of a cleanup only if it removed something.
      if (entriesCleared === 0) return;
      this.publish(SearchEventType.CACHE_UPDATED, { entriesCleared, timestamp: Date.now() });
    } catch (error) {
      this.#logger.error("Error during cache cleanup", { error });
    }
  }
}
