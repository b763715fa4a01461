/*
 * Answers the window's questions about the state of the main process, such as memory, uptime and
 * versions. The two requests that read live values pass a reader to one shared method, which wraps
 * the result or turns an error into a failed answer. The others reply with fixed values and read
 * nothing.
 */
import { SystemIpcChannel } from "../../../../../shared/channels/system.ts";
import { BaseIpcHandler } from "../../../core/events/base-ipc-handler.ts";
import {
  type HandlerConfig,
  HandlerDomain,
  type HandlerMetadata,
} from "../../../core/events/handler-family.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../../core/platform/platform-shell.ts";

/**
 * Here the status is a boolean, unlike the "success" and "error" strings that other handlers
 * answer with. Data is null when the status is false.
 */
interface StatusAnswer<Data = unknown> {
  readonly status: boolean;
  readonly message: string;
  readonly data: Data | null;
}

/** Tells the window how the main process fares. */
export class SystemUtilityHandlers extends BaseIpcHandler {
  static #instance: SystemUtilityHandlers | undefined;

  readonly domain = HandlerDomain.SYSTEM;
  readonly logger = OTelLoggerFactory.getLogger("kestrune.handlers.system-utility");

  static getMetadata(): HandlerMetadata {
    return { domain: HandlerDomain.SYSTEM, dependencies: [], requiredServices: [] };
  }

  static getInstance(config: HandlerConfig): SystemUtilityHandlers {
    SystemUtilityHandlers.#instance ??= new SystemUtilityHandlers(config);
    return SystemUtilityHandlers.#instance;
  }

  /**
   * Makes a new instance on each call and leaves the shared one of getInstance alone.
   */
  createInstance(config: HandlerConfig): SystemUtilityHandlers {
    return new SystemUtilityHandlers(config);
  }

  override registerHandlers(): void {
    const channels = SystemIpcChannel;
    // The payload is logged and otherwise ignored: whatever is sent, the answer is the same
    // refusal.
    this.registerHandler(channels.DATABASE_STATS, (_event, payload): StatusAnswer => {
      this.logger.info("Database statistics requested (legacy kestrune db removed)", { payload });
      return { status: false, message: "Legacy database statistics are no longer available", data: null };
    });
    this.registerHandler(channels.SYSTEM_STATUS, () =>
      this.#answer("System status retrieved successfully", "system status", readSystemStatus),
    );
    // Nothing is probed: the window has no offline mode.
    this.registerHandler(
      channels.CHECK_CONNECTIVITY,
      (): StatusAnswer => ({
        status: true,
        message: "Internet connection available",
        data: { isOnline: true },
      }),
    );
    this.registerHandler(channels.GET_PROCESS_INFO, () =>
      this.#answer("Process information retrieved successfully", "process information", readProcessInfo),
    );
  }

  /**
   * Takes the reader as a function, so that it runs inside the try. If a caller passed a finished
   * value, an error while reading would escape this method.
   */
  #answer(message: string, subject: string, read: () => object): StatusAnswer {
    try {
      return { status: true, message, data: read() };
    } catch (error) {
      this.logger.error(`Failed to fetch ${subject}`, { error });
      return { status: false, message: `Failed to retrieve ${subject}`, data: null };
    }
  }
}

function readSystemStatus(): object {
  return {
    isOnline: true,
    memoryUsage: process.memoryUsage(),
    uptime: process.uptime(),
    runtimeVersion: process.version,
    shellVersion: getPlatformShell().application.shellVersion ?? "unknown",
  };
}

function readProcessInfo(): object {
  const { pid, platform, arch, versions } = process;
  // Of the environment only NODE_ENV is passed on, because the other variables may hold secrets
  // that the window has no need of. The versions are copied into a plain object.
  return { pid, platform, arch, versions: { ...versions }, env: { NODE_ENV: process.env.NODE_ENV } };
}
