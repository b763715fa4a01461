/*
 * Builds a version 2 manifest for event 2 on top of one synthesized from the bare files of event
 * 1, and checks both the listed files and the change set. A second test asks for the manifest of
 * an event without files.
 */
import { dirname } from "node:path";
import { expect, it } from "vitest";
import { buildResourceManifestV2, synthesizeManifestFromFiles } from "./build-resource-manifest.ts";
import { parseResourceManifest } from "./resource-manifest.ts";
import { datastoreFolder, hashNameOf } from "./testing/datastore-folder.ts";

it("lists what an event holds and what it lacks of the one before", async () => {
  const { pathOf, store } = datastoreFolder();
  store(1, "lost");
  const previousManifest = await synthesizeManifestFromFiles(dirname(pathOf(1, "lost")), "import-2");
  const lost = hashNameOf("lost");
  const letter = hashNameOf("letter");
  const manifest = buildResourceManifestV2({
    importId: "import-2",
    newEventSequence: 2,
    previousEventSequence: 1,
    results: [
      {
        hashFilename: letter,
        sizeBytes: 6,
        originalName: "letter.txt",
        resourceType: "document",
        referencedBy: "block-1",
        materialization: "added",
      },
    ],
    lost: [
      { hashFilename: lost, originalName: "" },
      { hashFilename: "gone", originalName: "gone.txt" },
    ],
    resurrectedHashes: new Set(["gone"]),
    previousManifest,
    classification: { added: [1, 2], repair: [3], unchanged: [], resurrect: [4] },
  });

  // Comparing the texts also catches a field that the parser drops or moves, which a looser
  // comparison of objects might let through.
  const text = JSON.stringify(manifest);
  expect(JSON.stringify(parseResourceManifest(text))).toBe(text);
  // Two added and one to repair make addedCount 3, though only one file has a result. The
  // synthesized manifest knows "lost" by its stored name and with 4 bytes; "gone" is not in it and
  // gets 0.
  expect(manifest).toMatchObject({
    eventSequence: 2,
    supersededBy: null,
    resources: { [letter]: { sha256: letter.replace(".txt", ""), referencedBy: "block-1" } },
    changeSet: {
      addedCount: 3,
      repairedCount: 1,
      resurrectCount: 1,
      lostCount: 2,
      lost: [
        { hashFilename: lost, originalName: lost, resourceType: "other", sizeBytes: 4, resurrectedAt: null },
        { hashFilename: "gone", originalName: "gone.txt", sizeBytes: 0, resurrectedAt: 2 },
      ],
    },
  });
});

it("has nothing to say of an event without files", async () => {
  const { datastoreDir } = datastoreFolder();
  expect(await synthesizeManifestFromFiles(`${datastoreDir}/events/1/resources`, "import-1")).toBeNull();
});
