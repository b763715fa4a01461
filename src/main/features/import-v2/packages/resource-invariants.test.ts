/*
 * Runs the invariant checks against datastore folders built for the purpose, one sound and one
 * broken in many ways. The broken one is checked at each level in turn, and the expected lists
 * grow from one level to the next. Both the codes and their order are compared, so a change in the
 * order of the checks fails here.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { ensureResourceIndex } from "./ensure-resource-index.ts";
import { type InvariantLevel, runResourceInvariants } from "./resource-invariants.ts";
import { datastoreFolder, hashNameOf } from "./testing/datastore-folder.ts";

const HASH_MISMATCH = /^event 3: \S+ actual SHA-256 [0-9a-f]{12}… does not match filename [0-9a-f]{12}…$/;

/**
 * Reduces violations to pairs of code and event for short comparisons, and keeps the full ones for
 * tests of the messages.
 */
async function check(datastoreDir: string, level: InvariantLevel) {
  const { violations, ...report } = await runResourceInvariants(datastoreDir, { level });
  return { ...report, codes: violations.map(({ code, eventSequence }) => [code, eventSequence]), violations };
}

it("finds nothing wrong with a sound datastore", async () => {
  const { commit, datastoreDir, write } = datastoreFolder();
  commit(1, { letter: "retained", bill: "added" }, { supersededBy: 2 });
  commit(2, { letter: "unchanged" });
  // A name with a leading dot is passed over and must not be reported as an orphan.
  write(2, ".draft", "");
  await ensureResourceIndex({ datastoreDir });
  // Two manifests list three entries, but the retained "letter" has no file in event 1. That
  // leaves "bill" in event 1 and "letter" in event 2, hence 2 files checked and 2 rehashed.
  expect(await runResourceInvariants(datastoreDir, { level: "deep" })).toEqual({
    level: "deep",
    violations: [],
    passed: true,
    eventsScanned: 2,
    manifestsChecked: 2,
    resourceFilesChecked: 2,
    indexEntriesChecked: 2,
    filesRehashed: 2,
  });
});

it("tells what contradicts itself, the more the deeper it looks", async () => {
  const { commit, datastoreDir, indexPath, remove, store, write } = datastoreFolder();
  commit(1, { letter: "added" });
  // Breaks two rules at once: an event can't be superseded by itself, and no later event lists the
  // retained file.
  commit(2, { kept: "retained" }, { supersededBy: 2 });
  commit(3, { bill: "added" });
  write(4, "manifest.json", "{}");
  // Has to come before the damage below: the index must still describe the files as they were, and
  // the lock file written later would stand in its way.
  await ensureResourceIndex({ datastoreDir });
  remove(1, "letter");
  store(3, "stray");
  // Six bytes in place of four, so the size in the index no longer fits either and event 3 is
  // reported at "standard" already.
  write(3, hashNameOf("bill"), "forged");
  writeFileSync(join(datastoreDir, ".import-commit-import-9.json"), "{}");
  writeFileSync(join(datastoreDir, ".import-writer.lock"), "");

  const leftovers = [
    ["pending-commit-marker", undefined],
    ["stale-writer-lock", undefined],
  ];
  // Events are compared first, in ascending order, then the retained entries, then the index. The
  // last two follow the order of the index's entries, not that of the events.
  const contradictions = [
    ["phantom-manifest-entry", 1],
    ["supersededby-not-later", 2],
    ["orphan-file", 3],
    ["phantom-manifest-entry", 4],
    ["retained-without-tip-owner", 2],
    ["index-ownerref-file-missing", 3],
    ["index-ownerref-file-missing", 1],
  ];
  expect(await check(datastoreDir, "smoke")).toMatchObject({ passed: false, codes: leftovers });
  expect((await check(datastoreDir, "standard")).codes).toEqual([...leftovers, ...contradictions]);
  const { codes, violations } = await check(datastoreDir, "deep");
  // Only "bill" is added: the removed "letter" can't be read, and the stray file is in no manifest
  // and so is not hashed.
  expect(codes).toEqual([...leftovers, ...contradictions, ["hash-mismatch", 3]]);
  expect(violations.at(-1)?.message).toMatch(HASH_MISMATCH);

  writeFileSync(indexPath, "[]");
  expect((await check(datastoreDir, "smoke")).violations.at(-1)).toEqual({
    code: "index-integrity-failure",
    message: "Resource index integrity failure: resource-index.json is not a JSON object",
    path: indexPath,
  });
});
