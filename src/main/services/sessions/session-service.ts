/*
 * Keeps at most one current session, stores its beginning and end, and publishes what happens to
 * it. The storage is opened in the constructor, made ready in `initialize` and closed in
 * `shutdown`; other services borrow it in between. Two timers watch the current session: one ends
 * it, the other only reports that it is idle. Requests, timers and the search service all work on
 * the same current session, and a new one first ends the one before.
 */
import { SessionEventType, SessionIpcChannel } from "../../../../shared/channels/sessions.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { announceReplacedDatabase } from "../../database/announce-replaced-database.ts";
import { directResponsesOf } from "../../interfaces/SubSystem/base/direct-responses.ts";
import type {
  ChannelAnswer,
  ChannelName,
  ChannelRequest,
} from "../../interfaces/SubSystem/base/ipc-handler.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import { LongTimer } from "./long-timer.ts";
import { IN_MEMORY } from "./open-session-database.ts";
import { reportFailedStart } from "./report-failed-start.ts";
import { sessionChannelConfig } from "./session-channel-config.ts";
import type { SearchSession } from "./session-records.ts";
import { SessionStorage } from "./session-storage.ts";

/**
 * Options that are not given come from `DEFAULT_OPTIONS`.
 */
export interface SessionServiceOptions {
  /** Open a session whenever there is none after the start or a time-out. */
  readonly autoStart: boolean;
  /** How long a session lasts, in milliseconds. 0: until it is ended. */
  readonly sessionTimeout: number;
  /** Milliseconds without a search after which a session counts as idle. 0: never. */
  readonly idleTimeout: number;
  /**
   * Used when a start names no type or an empty one.
   */
  readonly defaultSessionType: string;
  /** A file among the application's databases, or ":memory:". */
  readonly databasePath?: string;
}

interface SessionStart {
  readonly sessionType?: string | undefined;
  readonly userId?: string | undefined;
  readonly metadata?: Readonly<Record<string, unknown>> | undefined;
}

type Channels = typeof sessionChannelConfig;

const NAME = "session-service";
const VERSION = "1.0.0";
const HOUR_MS = 60 * 60 * 1000;
/**
 * A session lasts 86,400,000 milliseconds, a day, and counts as idle after 7,200,000, two hours.
 */
const DEFAULT_OPTIONS: SessionServiceOptions = {
  autoStart: true,
  sessionTimeout: 24 * HOUR_MS,
  idleTimeout: 2 * HOUR_MS,
  defaultSessionType: "normal",
};

const responses = directResponsesOf(NAME);

/** Keeps the session in which the user searches, and the storage of all sessions and searches. */
export class SessionService extends SubSystemBaseClass<Channels> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.session");
  readonly #options: SessionServiceOptions;
  readonly #storage: SessionStorage;
  /**
   * Independent of the idle timer: activity restarts that one but does not prolong the session.
   */
  readonly #sessionTimer = new LongTimer();
  readonly #idleTimer = new LongTimer();
  /** As it was when it became the current one. */
  #currentSession: SearchSession | undefined;
  /**
   * Begins with the creation of the service; after that only `recordActivity` moves it.
   */
  #lastActivityTime = Date.now();

  constructor(eventBus: CentralEventBus, options: Partial<SessionServiceOptions> = {}) {
    super(eventBus, { subsystemName: NAME, channelConfig: sessionChannelConfig });
    this.#options = { ...DEFAULT_OPTIONS, ...options };
    // Has to come after `super` and the options, since opening reads the path from the options and
    // may use the event bus.
    this.#storage = this.#openStorage();
  }

  override async initialize(): Promise<void> {
    try {
      await super.initialize();
      // Precedes the handlers, so no request is answered from a storage that is not yet
      // initialized.
      await this.#storage.initialize();
      this.#answerRequests();
      // A session that the storage still gives as current is taken over and not replaced. Its
      // timers begin anew with their full length, whatever its age.
      this.#currentSession = this.#storage.getCurrentSession();
      if (this.#currentSession) this.#armTimers();
      else if (this.#options.autoStart) this.#start();
      const activeSessionId = this.#currentSession?.id ?? null;
      this.publish(SessionEventType.SERVICE_INITIALIZED, {
        version: VERSION,
        activeSessionId,
        timestamp: Date.now(),
      });
    } catch (error) {
      // Publishes only if the base class had been initialized; the error is thrown again either
      // way.
      reportFailedStart(this, SessionEventType.SERVICE_ERROR, error);
      throw error;
    }
  }

  override async shutdown(): Promise<void> {
    try {
      // The end is written to the storage, so it must come before the storage closes. A second
      // shutdown, or one before the start, skips it.
      if (this.isInitialized && !this.isShuttingDown) this.#endCurrent("app_close");
      this.#cancelTimers();
      this.#storage.close();
      await super.shutdown();
    } catch (error) {
      // Errors end here, so the promise resolves even after a failed shutdown.
      this.#logger.error("Error during session service shutdown", { error });
    }
  }

  /** It ends with this service. */
  getStorage(): SessionStorage {
    return this.#storage;
  }

  getCurrentSession(): SearchSession | undefined {
    return this.#currentSession;
  }

  /** Gives the id of the current session, which may have to be started. */
  ensureSession(): string {
    // Starting here uses the default type, without user or metadata, and does so even with
    // `autoStart` off.
    return (this.#currentSession ?? this.#start()).id;
  }

  recordActivity(): void {
    this.#lastActivityTime = Date.now();
    // The time and the idle timer are renewed even without a session; only the event needs one.
    this.#armIdleTimer();
    if (!this.#currentSession) return;
    const { id: sessionId } = this.#currentSession;
    const activity = { sessionId, activityType: "user_interaction", timestamp: Date.now() };
    this.publish(SessionEventType.SESSION_ACTIVITY, activity);
  }

  #answerRequests(): void {
    this.#on(SessionIpcChannel.START_SESSION, "START_SESSION", (request) => ({
      session: this.#start(request),
    }));
    // A missing or empty reason becomes "user_action".
    this.#on(SessionIpcChannel.END_SESSION, "END_SESSION", ({ sessionId, reason }) =>
      this.#endStored(sessionId, reason || "user_action"),
    );
    // The schema of the answer wants null, not undefined, for no session.
    this.#on(SessionIpcChannel.GET_CURRENT_SESSION, undefined, () => ({
      session: this.#currentSession ?? null,
    }));
    this.#on(SessionIpcChannel.GET_SESSION_HISTORY, "GET_SESSION_HISTORY", (request) =>
      this.#storage.getSessionHistory(request),
    );
    this.#on(SessionIpcChannel.GET_SESSION_STATS, "GET_SESSION_STATS", ({ daysBack, userId }) =>
      this.#storage.getSessionStats(daysBack, userId),
    );
    this.#on(SessionIpcChannel.EXTEND_SESSION, undefined, ({ sessionId, extendBy }) =>
      this.#extend(sessionId, extendBy),
    );
  }

  /** Failures on a channel with a title are logged. */
  #on<Channel extends ChannelName<Channels>>(
    channel: Channel,
    title: string | undefined,
    answer: (request: ChannelRequest<Channels, Channel>) => ChannelAnswer<Channels, Channel>,
  ): void {
    // A thrown error becomes a failed answer with its message. `answer` must be synchronous, as a
    // rejected promise would not be caught here.
    this.onIpcEvent(channel, (request) => {
      try {
        return responses.succeed(answer(request));
      } catch (error) {
        if (title) this.#logger.error(`[SessionService] ${title} error`, { error });
        return responses.fail("SESSION_ERROR", messageOf(error));
      }
    });
  }

  #start({ sessionType, userId, metadata }: SessionStart = {}): SearchSession {
    // The old session ends before the new one is created, so if creating fails there is no current
    // session at all.
    this.#endCurrent("new_session");
    const type = sessionType || this.#options.defaultSessionType;
    const session = this.#storage.createSession(type, userId, metadata);
    this.#currentSession = session;
    // Stored, made current and timed before the event goes out, so followers already find the new
    // session in place.
    this.#armTimers();
    this.publish(SessionEventType.SESSION_STARTED, { session, timestamp: Date.now() });
    return session;
  }

  #endCurrent(reason: string): void {
    if (this.#currentSession) this.#endStored(this.#currentSession.id, reason);
    // Also one that the storage no longer knows.
    this.#currentSession = undefined;
    this.#cancelTimers();
  }

  /**
   * Also ends sessions other than the current one. Only for the current one are the field and the
   * timers cleared, and that before the event, so followers no longer see it as current.
   */
  #endStored(
    sessionId: string,
    reason: string,
  ): { readonly success: boolean; readonly session?: SearchSession } {
    const session = this.#storage.endSession(sessionId);
    // For an id that the storage cannot end, nothing is published.
    if (!session) return { success: false };
    if (sessionId === this.#currentSession?.id) {
      this.#currentSession = undefined;
      this.#cancelTimers();
    }
    const { startedAt, endedAt, totalSearches, totalActions } = session;
    // The storage has just ended the session, hence the assertion on `endedAt`. A start at 1,000
    // and an end at 61,000 give a duration of 60,000.
    this.publish(SessionEventType.SESSION_ENDED, {
      sessionId,
      reason,
      duration: endedAt! - startedAt,
      stats: { totalSearches, totalActions },
      timestamp: Date.now(),
    });
    return { success: true, session };
  }

  #extend(sessionId: string, extendBy: number | undefined): { success: boolean; newEndTime?: number } {
    if (sessionId !== this.#currentSession?.id) return { success: false };
    const extendedBy = extendBy ?? this.#options.sessionTimeout;
    // Counts from now and does not add to what was left: with one hour to go, extending by two
    // hours ends the session in two hours, not three.
    const newEndTime = Date.now() + extendedBy;
    this.#armTimers(extendedBy);
    this.publish(SessionEventType.SESSION_EXTENDED, {
      sessionId,
      extendedBy,
      newEndTime,
      timestamp: Date.now(),
    });
    return { success: true, newEndTime };
  }

  /**
   * Arming replaces an earlier wait, so this may be called again at any time. It restarts the idle
   * timer too. A timeout of 0 leaves that timer off.
   */
  #armTimers(sessionMs = this.#options.sessionTimeout): void {
    this.#sessionTimer.arm(sessionMs, () => this.#guard(() => this.#expire()));
    this.#armIdleTimer();
  }

  #armIdleTimer(): void {
    // Fires once and is not armed again here, so a quiet stretch gives one idle event until new
    // activity or a newly armed session.
    this.#idleTimer.arm(this.#options.idleTimeout, () => this.#guard(() => this.#tellAboutIdleness()));
  }

  #cancelTimers(): void {
    this.#sessionTimer.cancel();
    this.#idleTimer.cancel();
  }

  #expire(): void {
    if (!this.#currentSession) return;
    // Published while the session is still current, because ending it clears the field that the id
    // comes from.
    this.publish(SessionEventType.SESSION_EXPIRED, {
      sessionId: this.#currentSession.id,
      expiredAt: Date.now(),
      lastActivity: this.#lastActivityTime,
    });
    // `#start` would also end the session, but with the reason "new_session"; ending it first
    // records the time-out.
    this.#endCurrent("timeout");
    if (this.#options.autoStart) this.#start();
  }

  #tellAboutIdleness(): void {
    if (!this.#currentSession) return;
    // With the last activity at 1,000 and the timer firing at 7,201,000 this is 7,200,000.
    const idleDuration = Date.now() - this.#lastActivityTime;
    const { id: sessionId } = this.#currentSession;
    this.publish(SessionEventType.SESSION_IDLE, { sessionId, idleDuration, timestamp: Date.now() });
  }

  /** Nobody waits for what a timer does. */
  #guard(work: () => void): void {
    // An error thrown from a timer has no caller to catch it and would surface as an uncaught
    // exception.
    try {
      work();
    } catch (error) {
      this.#logger.error("A session could not be brought up to date", { error });
    }
  }

  #openStorage(): SessionStorage {
    const { databasePath } = this.#options;
    // Anything that begins with ":memory:" counts, not just that exact text.
    if (databasePath?.startsWith(IN_MEMORY)) return SessionStorage.createInMemory();
    const summary =
      "The history of searches was damaged. Kestrune has begun a new one and kept the old file.";
    // The callback goes through the event bus itself and not through `publish`, as the storage is
    // opened in the constructor, before the service is initialized.
    return SessionStorage.createLocal(databasePath, (keptPath) =>
      announceReplacedDatabase(this.eventBus, { database: "session.db", keptPath, summary }),
    );
  }
}
