import { existsSync, readdirSync, statSync, unlinkSync } from "node:fs";
import { basename, join } from "node:path";
import { messageOf } from "../../libs/message-of.ts";
import { LONGEST_TIMER_MS } from "../../libs/wait.ts";
import { getCommonUserPath } from "../platform/common-user-path.ts";
import { localDate } from "./local-date.ts";
import { isLogFileName } from "./log-file-name.ts";
import { DEFAULT_LOGGER_CONFIG, type LogFileSettings } from "./logger-factory-config.ts";
import { OTelLoggerFactory } from "./otel-logger-factory.ts";
import { isOpenLogFile } from "./rotating-file-transport.ts";

export interface LogCleanupConfig {
  /** A disabled clean-up deletes nothing and succeeds. */
  readonly enabled: boolean;
  readonly retentionDays: number;
  readonly runOnStartup: boolean;
  readonly runOnShutdown: boolean;
  /** Counts and reports without deleting. */
  readonly dryRun: boolean;
  readonly scheduledCleanup: boolean;
  /** Hours between two scheduled runs. */
  readonly scheduledInterval: number;
  /** Goes by `retentionDays` alone, also with files that would have their own time, and with all but what is still written. */
  readonly everyFile?: boolean | undefined;
}

export const DEFAULT_LOG_CLEANUP_CONFIG: LogCleanupConfig = {
  enabled: true,
  retentionDays: 7,
  runOnStartup: true,
  runOnShutdown: false,
  dryRun: false,
  scheduledCleanup: false,
  scheduledInterval: 24,
};

export interface LogCleanupResult {
  success: boolean;
  filesFound: number;
  filesDeleted: number;
  filesSkipped: number;
  bytesFreed: number;
  deletedFiles: string[];
  skippedFiles: { path: string; reason: string }[];
  errors: string[];
  /** Milliseconds since the epoch, as is `endTime`. */
  startTime: number;
  endTime: number;
  dryRun: boolean;
}

export interface LogCleanupStats {
  readonly totalLogFiles: number;
  readonly eligibleForDeletion: number;
  readonly totalSizeBytes: number;
  readonly eligibleSizeBytes: number;
  readonly oldestFileDate: Date | null;
  readonly newestFileDate: Date | null;
}

export interface LogFileEntry {
  readonly name: string;
  readonly path: string;
  readonly isFile: boolean;
  /** In bytes. */
  readonly fileSize: number;
  readonly modifiedTime: Date;
}

const MS_PER_HOUR = 3_600_000;

/** Of loggers that keep a file of their own. */
const OTHER_RETENTION_DAYS = 7;

/** Deletes log files by age, also those that the rotation of the files knows nothing of. */
export class LogCleanupService {
  readonly defaultConfig = DEFAULT_LOG_CLEANUP_CONFIG;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.log-cleanup");
  #scheduledCleanupTimer: NodeJS.Timeout | undefined;

  /** Never fails: what went wrong is in the result. */
  async cleanupLogs(overrides: Partial<LogCleanupConfig> = {}): Promise<LogCleanupResult> {
    const config = { ...this.defaultConfig, ...overrides };
    const result = emptyCleanupResult(config.dryRun);
    this.#logger.info("Starting log cleanup", { config, dryRun: config.dryRun });
    try {
      this.#run(config, result);
    } catch (error) {
      const message = `Log cleanup failed: ${messageOf(error)}`;
      this.#logger.error(message, { error });
      result.errors.push(message);
    }
    result.success = result.errors.length === 0;
    result.endTime = Date.now();
    return result;
  }

  /** What a run would find. */
  async getCleanupStats(overrides: Partial<LogCleanupConfig> = {}): Promise<LogCleanupStats> {
    try {
      const config = { ...this.defaultConfig, ...overrides };
      const logDir = getCommonUserPath("logs");
      const files = existsSync(logDir) ? this.filterLogFiles(this.#list(logDir)) : [];
      const eligible = this.getEligibleFiles(files, config);
      return {
        totalLogFiles: files.length,
        eligibleForDeletion: eligible.length,
        totalSizeBytes: totalSize(files),
        eligibleSizeBytes: totalSize(eligible),
        oldestFileDate: files.at(-1)?.modifiedTime ?? null,
        newestFileDate: files[0]?.modifiedTime ?? null,
      };
    } catch (error) {
      this.#logger.error("Failed to get cleanup stats", { error });
      throw error;
    }
  }

  startScheduledCleanup(config: LogCleanupConfig): void {
    if (!config.scheduledCleanup || !config.enabled) return;
    this.stopScheduledCleanup();
    this.#scheduledCleanupTimer = setInterval(
      () => {
        this.#logger.info("Running scheduled log cleanup");
        this.cleanupLogs(config).catch((error) => this.#logger.error("Scheduled cleanup failed", { error }));
      },
      Math.min(config.scheduledInterval * MS_PER_HOUR, LONGEST_TIMER_MS),
    );
    this.#logger.info("Started scheduled log cleanup", { intervalHours: config.scheduledInterval });
  }

  stopScheduledCleanup(): void {
    if (!this.#scheduledCleanupTimer) return;
    clearInterval(this.#scheduledCleanupTimer);
    this.#scheduledCleanupTimer = undefined;
    this.#logger.info("Stopped scheduled log cleanup");
  }

  cleanup(): void {
    this.stopScheduledCleanup();
    this.#logger.info("LogCleanupService cleaned up");
  }

  /** Whether the file is still written: today's are, and those of a logger that keeps a file of its own. */
  isFileLockedByActiveLogger(path: string): boolean {
    const [, loggerName, date] = /^(.+)-(\d{4}-\d{2}-\d{2})\.log$/.exec(basename(path)) ?? [];
    if (!loggerName) return false;
    return date === localDate(new Date()) || OTelLoggerFactory.hasLogger(loggerName);
  }

  /** What loggers have written, newest first. */
  filterLogFiles(entries: readonly LogFileEntry[]): LogFileEntry[] {
    return entries
      .filter(({ isFile, name }) => isFile && isLogFileName(name))
      .toSorted((one, other) => other.modifiedTime.getTime() - one.modifiedTime.getTime());
  }

  /** Packed, continued and audit files go after the time of their own logger. */
  getEligibleFiles(
    entries: readonly LogFileEntry[],
    { retentionDays, everyFile }: LogCleanupConfig,
  ): LogFileEntry[] {
    return entries.filter(({ name, modifiedTime }) => {
      const cutOff = new Date();
      const isPlain = everyFile || name.endsWith(".log");
      cutOff.setDate(cutOff.getDate() - (isPlain ? retentionDays : ownRetentionDaysOf(name)));
      return modifiedTime < cutOff;
    });
  }

  #run(config: LogCleanupConfig, result: LogCleanupResult): void {
    if (!config.enabled) {
      this.#logger.info("Log cleanup is disabled");
      return;
    }
    const logDir = this.#findLogDirectory();
    const entries = logDir && this.#read(logDir, result);
    if (!entries) return;

    this.#logger.info("Filtering for log files");
    const files = this.filterLogFiles(entries);
    result.filesFound = files.length;
    this.#logger.info("Log files filtered", { logFileCount: files.length });
    this.#logger.info(`Found ${files.length} log files in directory`, { logDir });

    this.#logger.info("Determining eligible files for deletion");
    const eligible = this.getEligibleFiles(files, config);
    this.#logger.info("Eligible files determined", { eligibleCount: eligible.length });
    this.#logger.info(`${eligible.length} files eligible for deletion based on age`);

    this.#logger.info(`Starting to process ${eligible.length} eligible files`);
    for (const file of eligible) this.#process(file, config, result);
    this.#logger.info("File processing completed");
    this.#reportCompletion(result);
  }

  #findLogDirectory(): string | undefined {
    this.#logger.info("Getting log directory path");
    const logDir = getCommonUserPath("logs");
    this.#logger.info("Log directory path retrieved", { logDir });
    this.#logger.info("Checking if log directory exists");
    const exists = existsSync(logDir);
    this.#logger.info("Log directory existence check completed", { logDir, exists });
    if (exists) return logDir;
    this.#logger.info("Log directory does not exist, nothing to clean", { logDir });
    return undefined;
  }

  #read(logDir: string, result: LogCleanupResult): LogFileEntry[] | undefined {
    this.#logger.info("Getting contents of log directory");
    this.#logger.info(
      "Reading directory directly, bypassing FileSystemInterface, which can hang at shutdown",
    );
    try {
      const entries = this.#list(logDir);
      this.#logger.info("Directory contents retrieved via native fs", { fileCount: entries.length });
      return entries;
    } catch (error) {
      this.#logger.error("Native fs failed to read directory", { error: messageOf(error), logDir });
      result.errors.push(`Directory listing failed: ${messageOf(error)}`);
      return undefined;
    }
  }

  // Synchronous, so that a run at shutdown can't be left hanging.
  #list(logDir: string): LogFileEntry[] {
    const names = readdirSync(logDir).filter(isLogFileName);
    return names.flatMap((name) => this.#examine(name, join(logDir, name)) ?? []);
  }

  #examine(name: string, path: string): LogFileEntry | undefined {
    try {
      const file = statSync(path);
      return { name, path, isFile: file.isFile(), fileSize: file.size, modifiedTime: file.mtime };
    } catch (error) {
      this.#logger.warn(`Failed to stat file ${path}, skipping`, { error });
      return undefined;
    }
  }

  #process(file: LogFileEntry, { everyFile }: LogCleanupConfig, result: LogCleanupResult): void {
    const { path, fileSize: size, modifiedTime: modified } = file;
    this.#logger.debug(`Processing file: ${path}`);
    try {
      if (everyFile ? isOpenLogFile(path) : this.isFileLockedByActiveLogger(path)) {
        this.#logger.debug(`File locked by active logger: ${path}`);
        skip(path, "File is locked by active logger", result);
        return;
      }
      if (result.dryRun) {
        this.#logger.debug(`[DRY RUN] Would delete file: ${path}`, { size, modified });
      } else {
        this.#logger.debug(`Deleting log file via native fs: ${path}`, { size, modified });
        unlinkSync(path);
        this.#logger.debug(`Successfully deleted log file: ${path}`);
      }
      result.deletedFiles.push(path);
      result.filesDeleted++;
      result.bytesFreed += size;
    } catch (error) {
      const message = `Failed to delete ${path}: ${messageOf(error)}`;
      this.#logger.error(message, { error, filePath: path });
      result.errors.push(message);
      skip(path, message, result);
    }
  }

  #reportCompletion(result: LogCleanupResult): void {
    const { filesFound, filesDeleted, filesSkipped, bytesFreed, dryRun } = result;
    this.#logger.info("Log cleanup completed", {
      success: result.errors.length === 0,
      filesFound,
      filesDeleted,
      filesSkipped,
      bytesFreed,
      duration: Date.now() - result.startTime,
      dryRun,
    });
    this.#logger.info("Returning cleanup result");
  }
}

export function emptyCleanupResult(dryRun: boolean): LogCleanupResult {
  return {
    success: false,
    filesFound: 0,
    filesDeleted: 0,
    filesSkipped: 0,
    bytesFreed: 0,
    deletedFiles: [],
    skippedFiles: [],
    errors: [],
    startTime: Date.now(),
    endTime: 0,
    dryRun,
  };
}

function skip(path: string, reason: string, result: LogCleanupResult): void {
  result.skippedFiles.push({ path, reason });
  result.filesSkipped++;
}

function ownRetentionDaysOf(name: string): number {
  const [loggerName = ""] = name.split(/-\d{4}-/, 1);
  const shared: Readonly<Record<string, LogFileSettings>> = DEFAULT_LOGGER_CONFIG.file.levels;
  return shared[loggerName]?.retentionDays ?? OTHER_RETENTION_DAYS;
}

function totalSize(files: readonly LogFileEntry[]): number {
  return files.reduce((sum, { fileSize }) => sum + fileSize, 0);
}
