/*
 * Runs the rotating file transport on real folders, once after the folder was copied and once with
 * today's log on a full device. Faked clocks choose the date in the file name and skip the wait
 * before a retry.
 */
import { cpSync, existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { localDate } from "./local-date.ts";
import { RotatingFileTransport } from "./rotating-file-transport.ts";

/**
 * A Linux device on which every write fails for lack of space. The test is skipped where it
 * doesn't exist.
 */
const FULL_DISK = "/dev/full";

function openTransport(logsDirectory: string, onError?: (error: Error) => void): RotatingFileTransport {
  const name = "audit";
  const limits = { retentionDays: 7, maxSizeMb: 1, compress: false };
  return new RotatingFileTransport({ logsDirectory, name, level: "info", ...limits, onError });
}

/**
 * Resolves when the transport calls back, which it also does for a line that is lost.
 */
const write = (transport: RotatingFileTransport, message = "A line") =>
  new Promise<void>((resolve) => transport.log({ level: "info", message } as never, resolve));

async function writeLine(logsDirectory: string): Promise<void> {
  const transport = openTransport(logsDirectory);
  await write(transport);
  await transport.close();
}

it("deletes its own old files after a copy of the folder, and leaves the original alone", async () => {
  const original = join(tempFolder(), "original");
  const copy = join(tempFolder(), "copy");
  // Months count from 0, so this is 2 January 2020. Only Date is faked, which leaves the timers
  // running for the streams.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2020, 0, 2) });
  onTestFinished(() => void vi.useRealTimers());
  await writeLine(original);
  vi.useRealTimers();
  cpSync(original, copy, { recursive: true });
  const read = () => readdirSync(original).map((name) => [name, readFileSync(join(original, name), "utf8")]);
  const before = read();
  expect(before.map(([name]) => name)).toContain("audit-2020-01-02.log");

  // Opened at the real date, when the file from 2020 is far beyond its 7 days.
  await writeLine(copy);
  expect(readdirSync(copy)).toEqual([".audit-audit.json", expect.stringMatching(/^audit-(?!2020)/)]);
  expect(read()).toEqual(before);
});

it.skipIf(!existsSync(FULL_DISK))(
  "goes on once a full disk has room again, and still deletes old files",
  async () => {
    const folder = tempFolder();
    // The transport measures its wait with performance.now, so faking Date alone wouldn't move it.
    vi.useFakeTimers({ toFake: ["Date", "performance"] });
    onTestFinished(() => void vi.useRealTimers());
    const today = join(folder, `audit-${localDate(new Date())}.log`);
    symlinkSync(FULL_DISK, today);
    const onError = vi.fn();
    const transport = openTransport(folder, onError);
    await write(transport);
    await expect.poll(() => onError.mock.calls).toMatchObject([[{ code: "ENOSPC" }]]);
    // Comes before the 5 seconds are over: no new try, no second error, and the line is gone.
    await write(transport, "Lost");

    rmSync(today);
    // Leaves the list of files empty, and the transport has to cope with that when it reopens.
    writeFileSync(join(folder, ".audit-audit.json"), "");
    // 10,000 ms is past the 5,000 ms limit, so the next line reopens the file.
    vi.advanceTimersByTime(10_000);
    for (const line of ["First", "Second"]) await write(transport, line);
    await transport.close();
    expect(readFileSync(today, "utf8")).toBe("First\nSecond\n");
    expect(readFileSync(join(folder, ".audit-audit.json"), "utf8")).toContain(basename(today));
    expect(onError).toHaveBeenCalledOnce();
  },
);
