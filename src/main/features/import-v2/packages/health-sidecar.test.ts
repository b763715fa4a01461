/*
 * Tests the health sidecar in temporary folders: that updates merge, that bad content is told by
 * its reason and then replaced, and that neither reading nor writing rejects. Some tests put
 * `.health.json` there themselves, so they depend on its name and place.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import type { DatastoreHealth } from "./datastore-health.ts";
import { readHealthSidecar, updateHealthSidecar } from "./health-sidecar.ts";

/**
 * Valid as it stands, so a row that changes one field fails because of that field alone.
 */
const HEALTH: DatastoreHealth = {
  schemaVersion: "kestrune.datastore-health.v1",
  datastoreGuid: "guid-1",
  generatedAt: "2026-01-01T00:00:00.000Z",
  pendingCompactionCount: 0,
  indexIntegrity: "ok",
  lastReconcile: null,
  invariantSummary: null,
  lastCommittedEventSequence: 4,
};

describe("the health sidecar of a datastore", () => {
  it("keeps what an update does not name", async () => {
    const folder = tempFolder();
    const invariantSummary = { level: "smoke", ranAt: "now", passed: true, violationCount: 0 } as const;
    await updateHealthSidecar(folder, "guid-1", { pendingCompactionCount: 2, invariantSummary });
    // Names only the sequence, so the count of 2 and the summary expected below must come from the
    // file.
    await updateHealthSidecar(folder, "guid-1", { lastCommittedEventSequence: 7 });
    expect(JSON.parse(readFileSync(join(folder, ".health.json"), "utf8"))).toEqual({
      ...HEALTH,
      generatedAt: expect.any(String),
      pendingCompactionCount: 2,
      indexIntegrity: "unknown",
      invariantSummary,
      lastCommittedEventSequence: 7,
      derivedStateAbandoned: null,
    });

    // A negative count fails the schema, so nothing is written and the 2 stays.
    await updateHealthSidecar(folder, "guid-1", { pendingCompactionCount: -1 });
    expect(await readHealthSidecar(folder)).toMatchObject({ health: { pendingCompactionCount: 2 } });
  });

  // `[]` is valid JSON of the wrong shape. The last row lacks all other fields too, yet its
  // version decides the reason.
  it.each([
    ["{", "parse"],
    ["[]", "schema"],
    [JSON.stringify({ ...HEALTH, pendingCompactionCount: -1 }), "schema"],
    [JSON.stringify({ schemaVersion: "kestrune.datastore-health.v2" }), "schema-version"],
  ])("tells what is wrong with %s, and is written anew", async (text, reason) => {
    const folder = tempFolder();
    writeFileSync(join(folder, ".health.json"), text);
    expect(await readHealthSidecar(folder)).toEqual({ found: false, reason });
    await updateHealthSidecar(folder, "guid-1", { indexIntegrity: "rebuilt" });
    expect(await readHealthSidecar(folder)).toMatchObject({
      found: true,
      health: { indexIntegrity: "rebuilt" },
    });
  });

  it("never fails who reads or writes it", async () => {
    const folder = tempFolder();
    expect(await readHealthSidecar(folder)).toEqual({ found: false, reason: "missing" });
    // A folder in the file's place can't be read as text, which counts as missing too. The update
    // below only has to resolve.
    mkdirSync(join(folder, ".health.json"));
    expect(await readHealthSidecar(folder)).toEqual({ found: false, reason: "missing" });
    await updateHealthSidecar(folder, "guid-1", {});
  });
});
