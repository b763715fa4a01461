import type { LogLevel } from "./log-level.ts";
import type { LoggerFactoryConfig } from "./logger-factory-config.ts";
import { RotatingFileTransport } from "./rotating-file-transport.ts";

export interface FileTransportsConfig
  extends Pick<LoggerFactoryConfig["file"], "maxSizeMb" | "compress" | "levels">,
    Pick<LoggerFactoryConfig, "logsDirectory" | "environment"> {}

const SHARED_FILES = [
  { name: "error", title: "Error", level: "error", extension: "log" },
  { name: "application", title: "Application", level: "info", extension: "log" },
  { name: "debug", title: "Debug", level: "debug", extension: "log" },
  { name: "audit", title: "Audit", level: "debug", extension: "ndjson" },
] as const;

/** Opens the log files that all loggers of the process share. */
export function createFileTransports(config: FileTransportsConfig): RotatingFileTransport[] {
  return SHARED_FILES.filter(
    ({ name }) => config.levels[name].enabled && (name !== "debug" || config.environment === "development"),
  ).map(
    ({ name, title, level, extension }) =>
      new RotatingFileTransport({
        ...config,
        name,
        level,
        extension,
        retentionDays: config.levels[name].retentionDays,
        onRotate: (oldFile, newFile) =>
          console.debug(`[logger] ${title} log rotated: ${oldFile} → ${newFile}`),
        onError: (error) => console.error(`[logger] ${title} transport error:`, error),
      }),
  );
}

/** Opens a log file of its own for one part of the system. */
export function createSubsystemFileTransport(
  config: Pick<FileTransportsConfig, "logsDirectory" | "maxSizeMb" | "compress">,
  name: string,
  level: LogLevel = "info",
  retentionDays = 7,
): RotatingFileTransport {
  return new RotatingFileTransport({ ...config, name, level, retentionDays });
}
