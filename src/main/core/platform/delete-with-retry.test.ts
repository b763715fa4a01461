import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import * as files from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import { rmdirWithRetry, unlinkWithRetry } from "./delete-with-retry.ts";

vi.mock("node:fs/promises", async (original) => ({ ...(await original<typeof files>()) }));

const logger = OTelLoggerFactory.getLogger("kestrune.libs.fs.unlinkWithRetry");

function failUnlinkWith(code: string) {
  return vi.spyOn(files, "unlink").mockRejectedValue(Object.assign(new Error(code), { code }));
}

beforeEach(() => {
  vi.spyOn(logger, "warn").mockReturnValue();
  vi.spyOn(logger, "error").mockReturnValue();
});

afterEach(() => vi.restoreAllMocks());

describe("deletion with retries", () => {
  it("removes whole folders and does not mind what is gone", async () => {
    const folder = mkdtempSync(join(tmpdir(), "kestrune-delete-"));
    mkdirSync(join(folder, "inner"));
    writeFileSync(join(folder, "inner", "file"), "");
    await rmdirWithRetry(folder);
    expect(existsSync(folder)).toBe(false);
    await unlinkWithRetry(join(folder, "inner", "file"));
    expect(logger.warn).not.toHaveBeenCalled();
  });

  it("waits longer and longer for a locked file, then passes the failure on", async () => {
    const unlink = failUnlinkWith("EBUSY");
    await expect(unlinkWithRetry("/locked", { baseDelayMs: 1 })).rejects.toThrow("EBUSY");
    expect(unlink).toHaveBeenCalledTimes(6);
    const delays = vi.mocked(logger.warn).mock.calls.map(([, attributes]) => attributes?.delayMs);
    expect(delays).toEqual([1, 2, 4, 8, 16]);
    expect(logger.error).toHaveBeenCalledWith("Failed to delete file", {
      path: "/locked",
      attempt: 6,
      errorCode: "EBUSY",
    });
  });

  it("does not repeat what can't succeed", async () => {
    const unlink = failUnlinkWith("EISDIR");
    await expect(unlinkWithRetry("/folder")).rejects.toThrow("EISDIR");
    expect(unlink).toHaveBeenCalledTimes(1);
  });
});
