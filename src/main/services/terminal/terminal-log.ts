import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { createSubsystemFileTransport } from "../../core/logging/file-transports.ts";
import type { LogAttributes, NamedLogger } from "../../core/logging/named-logger.ts";
import { OTelCoreLogger } from "../../core/logging/otel-core-logger.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

const LOGGER_NAME = "kestrune.terminal";
const RETENTION_DAYS = 7;

/** The chat bot's entries stand in the application's log, and in a file of their own. */
export class TerminalLog {
  readonly logger: NamedLogger;
  readonly #folder = getCommonUserPath("logs");
  readonly #file = createSubsystemFileTransport(
    { logsDirectory: this.#folder, maxSizeMb: 20, compress: true },
    "terminal",
    "debug",
    RETENTION_DAYS,
  );
  readonly #ownLogger = new OTelCoreLogger({
    serviceName: LOGGER_NAME,
    level: "debug",
    transports: [this.#file],
  });

  constructor() {
    const loggers = [OTelLoggerFactory.getLogger(LOGGER_NAME), this.#ownLogger];
    const write = (level: keyof NamedLogger) => (message: string, attributes?: LogAttributes) => {
      for (const logger of loggers) logger[level](message, attributes);
    };
    this.logger = { debug: write("debug"), info: write("info"), warn: write("warn"), error: write("error") };
  }

  /** Shows the latest file in the file manager. */
  async reveal(): Promise<void> {
    const names = await readdir(this.#folder);
    const latest = names
      .filter((name) => /^terminal-[\d-]+\.log(?:\.\d+)?$/.test(name))
      .toSorted()
      .at(-1);
    if (!latest) throw new Error("The Telegram bot has written no log yet");
    getPlatformShell().openers.showInFolder(join(this.#folder, latest));
  }

  async close(): Promise<void> {
    this.#ownLogger.clearTransports();
    await this.#file.close();
  }
}
