import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { createSubsystemFileTransport } from "../../core/logging/file-transports.ts";
import type { LogAttributes, NamedLogger } from "../../core/logging/named-logger.ts";
import { OTelCoreLogger } from "../../core/logging/otel-core-logger.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

const LOGGER_NAME = "kestrune.terminal";
const FILE_NAME = "terminal";
const FILES = { maxSizeMb: 20, compress: true, retentionDays: 7 };

/** Writes into the application's log and into a file of the chat bot's own. */
export function createTerminalLogger(): NamedLogger {
  const logsDirectory = getCommonUserPath("logs");
  const file = new OTelCoreLogger({
    ...{ serviceName: LOGGER_NAME, level: "debug" },
    transports: [
      createSubsystemFileTransport({ ...FILES, logsDirectory }, FILE_NAME, "debug", FILES.retentionDays),
    ],
  });
  const loggers = [OTelLoggerFactory.getLogger(LOGGER_NAME), file];
  const write = (level: keyof NamedLogger) => (message: string, attributes?: LogAttributes) => {
    for (const logger of loggers) logger[level](message, attributes);
  };
  return { debug: write("debug"), info: write("info"), warn: write("warn"), error: write("error") };
}

export async function revealTerminalLog(): Promise<void> {
  const folder = getCommonUserPath("logs");
  const files = await readdir(folder).catch((): string[] => []);
  const latest = files
    .filter((name) => /^terminal-[\d-]+\.log(?:\.\d+)?$/.test(name))
    .toSorted()
    .at(-1);
  if (!latest) throw new Error("The Telegram bot has written no log yet");
  getPlatformShell().openers.showInFolder(join(folder, latest));
}
