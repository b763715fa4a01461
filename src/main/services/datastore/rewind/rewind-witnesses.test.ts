/*
 * Pins down the hash of one block tuple and runs the classifier over a table of live states, each
 * of which either resolves to a side or is refused. No database takes part: the marker is cut down
 * to its fingerprint, with 5 blocks before the rewind and 4 after it. Live hashes are paired with
 * the witnesses by their index.
 */
import { createHash } from "node:crypto";
import { expect, it } from "vitest";
import type { ContentWitness, RewindCommitMarker } from "./rewind-marker.ts";
import { classifyRewindWitnesses, hashRewindBlockTuple } from "./rewind-witnesses.ts";

it("hashes a block in the same way on every machine", () => {
  const block = {
    content: "abc",
    metadata: "{}",
    structure_type: "tree",
    container: null,
    sequence: 3,
    is_boundary: 0,
    is_entry: 1,
  };
  // Each field is its byte length, a colon, the text and a closing NUL; the empty last element
  // gives the final NUL. A missing container counts as NUL plus "NULL", hence 5 bytes.
  const text = ["3:abc", "2:{}", "4:tree", "5:\0NULL", "1:3", "1:0", "1:1", ""].join("\0");
  expect(hashRewindBlockTuple(block)).toBe(createHash("sha256").update(text).digest("hex"));
});

/**
 * As b has no state after the rewind, a live null for it speaks for "state-n".
 */
const changed = { sourceUid: "a", tip: "old", stateN: "new" };
const added = { sourceUid: "b", tip: "old", stateN: null };
const same = { sourceUid: "c", tip: "one", stateN: "one" };

it.each<[string, readonly ContentWitness[], (string | null)[], number, string]>([
  ["from before", [changed, added], ["old", "old"], 5, "tip"],
  ["from after", [changed, added], ["new", null], 4, "state-n"],
  ["without any witness", [], [], 4, "state-n"],
  ["of which only the number tells", [same], ["one"], 5, "tip"],
  ["changed since", [changed, added], ["newer", "old"], 5, "1 witness(es) match neither tip nor state(N)"],
  ["half written", [changed, added], ["new", "old"], 5, "witnesses split across both sides"],
  ["of a wrong number", [changed], ["old"], 4, "tip-side witnesses but liveCount=4 != tipCount=5"],
  ["of an unknown number", [], [], 7, "liveCount=7 matches neither tip=5 nor stateN=4"],
])("recognises blocks %s", (_, contentWitnesses, liveWitnessHashes, liveBlockCount, expected) => {
  const marker = {
    preMutationFingerprint: { tipBlockCount: 5, stateNBlockCount: 4, contentWitnesses },
  } as unknown as RewindCommitMarker;
  const classify = () => classifyRewindWitnesses(marker, { liveBlockCount, liveWitnessHashes });
  if (expected === "tip" || expected === "state-n") expect(classify()).toBe(expected);
  else expect(classify).toThrow(expected);
});
