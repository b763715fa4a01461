/*
 * Runs the check against the real driver, then against one whose extension loading throws, with
 * and without a Windows ARM64 target.
 */
import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { verifySqliteVec } from "./verify-sqlite-vec.ts";

class BrokenDatabase extends Database {
  override loadExtension(): never {
    throw new Error("no extensions here");
  }
}

it("tells whether vectors can be searched here", () => {
  expect(verifySqliteVec(Database)).toMatchObject({ ok: true, version: expect.stringMatching(/^v\d/) });
  expect(verifySqliteVec(BrokenDatabase)).toMatchObject({ ok: false, version: "" });
  const windowsOnArm = { platform: "win32", arch: "arm64" };
  // The target check comes before the class is used, so unsupported wins over the load failure.
  expect(verifySqliteVec(BrokenDatabase, undefined, windowsOnArm)).toMatchObject({
    ok: false,
    unsupported: true,
  });
});
