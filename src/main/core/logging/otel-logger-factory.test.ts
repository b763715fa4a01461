/*
 * Runs the logger factory against real files in a fresh temporary folder, with standard output
 * caught in an array, and checks which line reaches which output. The factory is a single instance
 * for the process, so cleanup has to follow each test before the next initialize can take effect.
 * The file contents are mostly read through writtenBodies, which cleans up first, so a test must
 * have done its logging by then. The broken console needs a real pipe and therefore a process of
 * its own.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { localDate } from "./local-date.ts";
import { OTelLoggerFactory } from "./otel-logger-factory.ts";

let logsDirectory: string;
let console_: string[];

beforeEach(() => {
  logsDirectory = mkdtempSync(join(tmpdir(), "kestrune-logs-"));
  console_ = [];
  // push returns the new length, so the comparison yields the true by which a stream says that it
  // can take more.
  vi.spyOn(process.stdout, "write").mockImplementation((line) => console_.push(String(line)) > 0);
});

afterEach(async () => {
  // Cleanup waits for the files to close, so nothing is still being written when the folder is
  // deleted. A second cleanup after writtenBodies finds no files left to close.
  await OTelLoggerFactory.getInstance().cleanup();
  vi.restoreAllMocks();
  rmSync(logsDirectory, { recursive: true, force: true });
});

/** What each log file holds once everything is written, by the file's first word. */
async function writtenBodies(): Promise<Record<string, string[]>> {
  await OTelLoggerFactory.getInstance().cleanup();
  // Hidden lists such as .error-audit.json are skipped, and "audit-2020-01-02.log" goes under the
  // key "audit". Of two files with the same first word only the last would be kept, so this suits
  // tests with one file per name.
  return Object.fromEntries(
    readdirSync(logsDirectory)
      .filter((file) => !file.startsWith("."))
      .map((file) => [file.split("-")[0], bodiesOf(join(logsDirectory, file))]),
  );
}

function bodiesOf(file: string): string[] {
  // The newline at the end of the file leaves an empty last piece, on which JSON.parse would
  // throw. An empty file gives an empty list.
  const lines = readFileSync(file, "utf8").split("\n").filter(Boolean);
  return lines.map((line) => JSON.parse(line).body);
}

describe("OTelLoggerFactory", () => {
  it("brings a logger taken before the files exist to each of them once, at that file's level", async () => {
    const logger = OTelLoggerFactory.getLogger("kestrune.early");
    // No file is open yet, so this line must be missing from all the expected bodies below.
    logger.error("before");
    OTelLoggerFactory.initialize({ logsDirectory, environment: "development", serviceVersion: "2.7.0" });
    // Has to be ignored as a repeated call. If its options counted, the files would be turned off.
    OTelLoggerFactory.initialize({ logsDirectory: "/nowhere", file: { enabled: false } });
    // Offers the loggers the same files a second time; each line must still appear once.
    OTelLoggerFactory.getInstance().backfillSharedTransports();
    for (const level of ["error", "warn", "info", "debug"] as const) logger[level](level);
    // Lies below debug, the level of the core logger, so not even the audit file may hold it.
    logger.getOTelLogger().silly("silly");

    expect(await writtenBodies()).toEqual({
      error: ["error"],
      application: ["error", "warn", "info"],
      debug: ["error", "warn", "info", "debug"],
      audit: ["error", "warn", "info", "debug"],
    });
    // The logger is older than the version, which initialize has to hand to the core logger
    // afterwards.
    const errors = readFileSync(join(logsDirectory, `error-${localDate(new Date())}.log`), "utf8");
    expect(errors).toContain('"service.version":"2.7.0"');
  });

  it("keeps no debug file in production, but the audit trail of everything", async () => {
    OTelLoggerFactory.initialize({ logsDirectory, environment: "production" });
    OTelLoggerFactory.getLogger("kestrune.x").debug("detail");
    expect(await writtenBodies()).toEqual({ error: [], application: [], audit: ["detail"] });
  });

  it("changes the console's level and leaves the files alone", async () => {
    OTelLoggerFactory.initialize({ logsDirectory, environment: "production", console: { level: "debug" } });
    const logger = OTelLoggerFactory.getLogger("kestrune.x");
    logger.debug("shown");
    // This logs an info line itself. With the console already at error, that line shows up in the
    // application file only.
    OTelLoggerFactory.setLogLevel("error");
    logger.info("hidden");

    // Just "shown" came through: the notice about the new level and "hidden" are both info.
    expect(console_).toHaveLength(1);
    expect(console_[0]).toContain("shown");
    expect((await writtenBodies()).application).toEqual(["Console log level set to: error", "hidden"]);
  });

  it("stays silent without any output", () => {
    OTelLoggerFactory.initialize({ logsDirectory, console: { enabled: false }, file: { enabled: false } });
    OTelLoggerFactory.getLogger("kestrune.x").error("unheard");
    expect(console_).toEqual([]);
    expect(readdirSync(logsDirectory)).toEqual([]);
    // A core logger exists, but with files disabled none is counted as writing to one.
    expect(OTelLoggerFactory.getInstanceMetrics()).toMatchObject({ totalLoggers: 1, fileLoggers: 0 });
  });

  it("writes attributes that contain themselves", async () => {
    OTelLoggerFactory.initialize({ logsDirectory, environment: "production" });
    // Plain JSON.stringify would throw on the bigint and on the cycle, and would write the error
    // as an empty object.
    const settings: Record<string, unknown> = { size: 10n, failure: new TypeError("broken") };
    settings.self = settings;
    OTelLoggerFactory.getLogger("kestrune.x").error("cyclic", { settings });

    expect(console_[0]).toContain("[Circular Object]");
    expect(console_[0]).toContain("broken");
    expect((await writtenBodies()).error).toEqual(["cyclic"]);
  });

  it("reports a file that it can't write, and ends all the same", async () => {
    const report = vi.spyOn(console, "error").mockReturnValue();
    // A folder that already has the name of today's error log makes opening that file fail.
    mkdirSync(join(logsDirectory, `error-${localDate(new Date())}.log`));
    OTelLoggerFactory.initialize({ logsDirectory, environment: "production" });
    const logger = OTelLoggerFactory.getLogger("kestrune.x");
    logger.error("first");
    // The failure comes from a stream some time after the log call, so it has to be waited for.
    await vi.waitFor(() =>
      expect(report).toHaveBeenCalledWith("[logger] Error transport error:", expect.any(Error)),
    );
    logger.error("second");
    // Must resolve although the error file never worked; a close that waits for a dead stream
    // would hang here.
    await OTelLoggerFactory.getInstance().cleanup();
    const applicationLog = join(logsDirectory, `application-${localDate(new Date())}.log`);
    expect(bodiesOf(applicationLog)).toEqual(["first", "second"]);
  });

  it("lets a call's fields win over those of a child logger", () => {
    OTelLoggerFactory.initialize({ file: { enabled: false }, logsDirectory, console: { colorize: false } });
    const child = OTelLoggerFactory.getLogger("kestrune.x").child({ vault: "home", step: 1 });
    // The fields merge from the outer child to the call: step 1 becomes 2 but keeps its place, so
    // the order is vault, step, page.
    child.child({ page: 7 }).warn("moving", { step: 2 });
    expect(console_[0]).toMatch(
      /^\d\d:\d\d:\d\d \[warn\] \[kestrune\] moving \{"vault":"home","step":2,"page":7\}\n$/,
    );
  });

  it("takes the level of the longest matching name", () => {
    const factory = OTelLoggerFactory.getInstance();
    factory.levelOverrides.set("a", "debug").set("a.b", "warn");
    // "a.b.c" finds "a.b" before "a", "a.x" falls back to "a", and "b" matches nothing and gets
    // the console's level.
    const levels = ["a.b.c", "a.x", "a", "b"].map((name) => factory.getEffectiveLevel(name));
    // Cleanup leaves the overrides in place, so they would carry over into later tests.
    factory.levelOverrides.clear();
    expect(levels).toEqual(["warn", "debug", "debug", "info"]);
  });

  it("goes on writing files after the console's reader has gone", async () => {
    const factory = join(import.meta.dirname, "otel-logger-factory.ts");
    // The second half waits for input, so that the parent can break the pipe first. The 50 ms give
    // the stream's error time to arrive before the last lines are logged.
    const program = `
      import { OTelLoggerFactory } from ${JSON.stringify(factory)};
      const factory = OTelLoggerFactory.initialize({ logsDirectory: process.argv[1], environment: "production" });
      const logger = OTelLoggerFactory.getLogger("kestrune.x");
      logger.info("first");
      process.stdin.once("data", () => {
        logger.info("into the void");
        setTimeout(async () => {
          console.log("also into the void");
          logger.info("last");
          await factory.cleanup();
          process.exit(0);
        }, 50);
      });`;
    // With -e there is no script path, so the folder is process.argv[1]. Standard error is
    // inherited to show why a child failed.
    const child = spawn(process.execPath, ["--input-type=module", "-e", program, logsDirectory], {
      stdio: ["pipe", "pipe", "inherit"],
    });
    // The first output proves that the console worked before its reader goes away.
    await once(child.stdout, "data");
    child.stdout.destroy();
    child.stdin.write("go");
    // Code 0 without a signal means that the program reached its own exit; an unhandled stream
    // error would have ended it with another code.
    expect(await once(child, "exit")).toEqual([0, null]);
    expect((await writtenBodies()).application).toEqual(["first", "into the void", "last"]);
  });
});
