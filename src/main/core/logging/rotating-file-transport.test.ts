import { cpSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { RotatingFileTransport } from "./rotating-file-transport.ts";

async function writeLine(logsDirectory: string): Promise<void> {
  const transport = new RotatingFileTransport({
    logsDirectory,
    name: "audit",
    level: "info",
    retentionDays: 7,
    maxSizeMb: 1,
    compress: false,
  });
  await new Promise<void>((resolve) =>
    transport.log({ level: "info", message: "A line" } as never, () => resolve()),
  );
  await transport.close();
}

it("deletes its own old files after a copy of the folder, and leaves the original alone", async () => {
  const original = join(tempFolder(), "original");
  const copy = join(tempFolder(), "copy");
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2020, 0, 2) });
  onTestFinished(() => void vi.useRealTimers());
  await writeLine(original);
  vi.useRealTimers();
  cpSync(original, copy, { recursive: true });
  const read = () => readdirSync(original).map((name) => [name, readFileSync(join(original, name), "utf8")]);
  const before = read();
  expect(before.map(([name]) => name)).toContain("audit-2020-01-02.log");

  await writeLine(copy);
  expect(readdirSync(copy)).toEqual([".audit-audit.json", expect.stringMatching(/^audit-(?!2020)/)]);
  expect(read()).toEqual(before);
});
