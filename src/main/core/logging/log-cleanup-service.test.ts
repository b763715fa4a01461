import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { localDate } from "./local-date.ts";
import { LogCleanupService } from "./log-cleanup-service.ts";
import { OTelLoggerFactory } from "./otel-logger-factory.ts";
import { RotatingFileTransport } from "./rotating-file-transport.ts";

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const service = new LogCleanupService();
let dataFolder: string;
let logDir: string;

beforeEach(() => {
  vi.spyOn(process.stdout, "write").mockReturnValue(true);
  dataFolder = mkdtempSync(join(tmpdir(), "kestrune-cleanup-"));
  logDir = join(dataFolder, "config/logs");
  vi.stubEnv("TEST_HARNESS", "true");
  vi.stubEnv("TEST_DATA_PATH", dataFolder);
});

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(dataFolder, { recursive: true, force: true });
});

function writeLog(name: string, ageMs: number): void {
  mkdirSync(logDir, { recursive: true });
  writeFileSync(join(logDir, name), "12345");
  const modified = new Date(Date.now() - ageMs);
  utimesSync(join(logDir, name), modified, modified);
}

describe("LogCleanupService", () => {
  it("deletes log files past their days and nothing else", async () => {
    writeLog("old.log", 7 * DAY_MS + MINUTE_MS);
    writeLog("young.log", 7 * DAY_MS - 60 * MINUTE_MS);
    writeLog("notes.txt", 90 * DAY_MS);
    writeLog(".error-audit.json", 90 * DAY_MS);
    expect(await service.getCleanupStats()).toMatchObject({
      totalLogFiles: 2,
      eligibleForDeletion: 1,
      totalSizeBytes: 10,
      eligibleSizeBytes: 5,
    });

    const dryRun = await service.cleanupLogs({ dryRun: true });
    expect(dryRun).toMatchObject({ filesDeleted: 1, bytesFreed: 5, deletedFiles: [join(logDir, "old.log")] });
    expect(readdirSync(logDir)).toHaveLength(4);

    const { startTime: _, endTime: __, ...result } = await service.cleanupLogs();
    expect(result).toEqual({
      success: true,
      filesFound: 2,
      filesDeleted: 1,
      filesSkipped: 0,
      bytesFreed: 5,
      deletedFiles: [join(logDir, "old.log")],
      skippedFiles: [],
      errors: [],
      dryRun: false,
    });
    expect(readdirSync(logDir)).toEqual([".error-audit.json", "notes.txt", "young.log"]);
  });

  it.each([
    ["error-2020-01-01.log.gz", 30],
    ["application-2020-01-01.log.1.gz", 14],
    ["debug-2020-01-01.log.1", 3],
    ["audit-2020-01-01.ndjson", 7],
    ["terminal-2020-01-01.log.gz", 7],
  ])("deletes %s after the %i days of its logger", async (name, days) => {
    writeLog(name, days * DAY_MS - 60 * MINUTE_MS);
    expect(await service.cleanupLogs()).toMatchObject({ filesDeleted: 0 });
    writeLog(name, days * DAY_MS + MINUTE_MS);
    expect(await service.cleanupLogs()).toMatchObject({ filesDeleted: 1 });
  });

  it("spares what is still being written, however short the days", async () => {
    OTelLoggerFactory.getLogger("terminal");
    const today = `application-${localDate(new Date())}.log`;
    writeLog(today, MINUTE_MS);
    writeLog("terminal-2020-01-01.log", DAY_MS);
    writeLog("application-2020-01-01.log", DAY_MS);
    const { success, filesSkipped } = await service.cleanupLogs({ retentionDays: 0 });
    expect({ success, filesSkipped }).toEqual({ success: true, filesSkipped: 2 });
    expect(readdirSync(logDir).sort()).toEqual([today, "terminal-2020-01-01.log"].sort());
  });

  it("deletes files of every kind when asked to, but those that are still written", async () => {
    const transport = new RotatingFileTransport({
      logsDirectory: logDir,
      name: "application",
      level: "info",
      retentionDays: 7,
      maxSizeMb: 1,
      compress: true,
    });
    const written = `application-${localDate(new Date())}.log`;
    await new Promise<void>((done) =>
      transport.log({ level: "info", message: "Still here", attributes: {} }, done),
    );
    await vi.waitFor(() => expect(readdirSync(logDir)).toContain(written));
    const complete = ["audit-2020-01-01.ndjson", "error-2020-01-01.log.gz", "error-2020-01-02.log.1"];
    for (const name of [...complete, `debug-${localDate(new Date())}.log`]) writeLog(name, MINUTE_MS);
    writeLog("notes.txt", DAY_MS);
    const everyFile = { retentionDays: 0, everyFile: true };
    expect(await service.getCleanupStats(everyFile)).toMatchObject({ totalLogFiles: 5 });
    expect(await service.cleanupLogs(everyFile)).toMatchObject({ success: true, filesDeleted: 4 });
    const left = readdirSync(logDir).filter((name) => !name.startsWith("."));
    expect(left).toEqual([written, "notes.txt"]);
    await transport.close();
  });

  it("reports a file that it can't delete and goes on", async () => {
    writeLog("gone.log", 30 * DAY_MS);
    writeLog("old.log", 31 * DAY_MS);
    // Another run takes the file between this one's listing and its deletion.
    vi.spyOn(service, "isFileLockedByActiveLogger").mockImplementationOnce((path) => {
      rmSync(path);
      return false;
    });
    const { success, filesDeleted, errors, skippedFiles } = await service.cleanupLogs();
    expect({ success, filesDeleted }).toEqual({ success: false, filesDeleted: 1 });
    expect(errors).toEqual([expect.stringContaining(`Failed to delete ${join(logDir, "gone.log")}`)]);
    expect(skippedFiles).toEqual([{ path: join(logDir, "gone.log"), reason: errors[0] }]);
  });

  it("has nothing to do without a folder or when switched off", async () => {
    expect(await service.cleanupLogs()).toMatchObject({ success: true, filesFound: 0 });
    writeLog("old.log", 30 * DAY_MS);
    expect(await service.cleanupLogs({ enabled: false })).toMatchObject({ success: true, filesFound: 0 });
  });

  it("runs on schedule until it is stopped", async () => {
    vi.useFakeTimers();
    const run = vi.spyOn(service, "cleanupLogs");
    const config = { ...service.defaultConfig, scheduledCleanup: true, scheduledInterval: 2 };
    service.startScheduledCleanup(config);
    service.startScheduledCleanup({ ...config, scheduledCleanup: false });
    await vi.advanceTimersByTimeAsync(4 * 60 * MINUTE_MS);
    expect(run).toHaveBeenCalledTimes(2);
    service.cleanup();
    expect(vi.getTimerCount()).toBe(0);
  });
});
