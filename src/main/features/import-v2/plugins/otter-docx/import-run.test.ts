import { cpSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { readSpeaker, readSpeakerAbove } from "../../../../../../shared/reading/speaker.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";
import { PIXEL, paragraph, run, writeDocx } from "../word/testing/write-docx.ts";
import { OtterDocxPluginV2 } from "./otter-docx-plugin-v2.ts";
import { recordingsIn, recordingUidOf, stableId } from "./recording-names.ts";

const TRANSCRIPT = [
  paragraph("Sync"),
  paragraph(run("Ann Lee", "<w:b/>") + run(" 0:03")),
  paragraph(""),
  paragraph("Hello"),
  paragraph("ANN LEE 0:09"),
  paragraph("Speaker 2 0:12"),
];

async function writeExport(folder: string): Promise<void> {
  await writeDocx(join(folder, "Sync.docx"), TRANSCRIPT.join(""));
  writeFiles(folder, {
    "Sync_takeaways.txt": "- Call *Bob*\n",
    "Sync.mp3": "sound",
    "Sync.png": PIXEL,
    "notes.pdf": "of nothing",
  });
}

it("makes a recording of a transcript and the files beside it", async () => {
  const folder = tempFolder();
  await writeExport(folder);
  writeFiles(folder, { "Broken.docx": "no archive" });
  const { context, warnings, unread } = await createPluginContext(folder);
  const { blocks, result } = await runPlugin(new OtterDocxPluginV2(), folder, context);
  const [root, ...below] = blocks;

  expect(root).toMatchObject({
    content: "Sync",
    container: null,
    is_entry: 1,
    metadata: {
      entity: { type: "Conversation", properties: { sidecar_count: 3, has_takeaways: true } },
      propertyFlags: { hasAudio: true, hasImage: true, hasDocument: true },
    },
  });
  expect(below.map(({ content, container, sequence }) => [content, container, sequence])).toEqual(
    [
      "Sync",
      "Ann Lee 0:03",
      "Hello",
      "ANN LEE 0:09",
      "Speaker 2 0:12",
      "- Call *Bob*",
      "Audio: Sync.mp3",
      "Picture: Sync.png",
    ].map((content, sequence) => [content, root!.source_uid, sequence]),
  );
  expect(below[1]!.metadata).toMatchObject({
    entity: { properties: { speaker: "Ann Lee", timestamp: "0:03" } },
    processed_data: { datasource: "word", speaker: "Ann Lee", timestamp: "0:03" },
  });
  expect(result.metadata).toMatchObject({
    discoveredRecordings: 2,
    recordingsProcessed: 1,
    sidecarsProcessed: 3,
    errorsEncountered: 1,
    speakersProcessed: 2,
    timestampsProcessed: 3,
    resourcesProcessed: 3,
    sourceAnalysis: { discoveredRecordings: 2, totalTranscripts: 1, totalSegments: 3 },
  });
  expect(warnings.map(({ code }) => code)).toEqual(["OTTER_DOCX_FILES_LEFT_OUT", "ENTRY_FAILED"]);
  expect(unread).toHaveLength(1);
});

it("notes who says what stands below a line with a name, without beginning a new turn", async () => {
  const folder = tempFolder();
  const said = [
    ["Sync", null, ""],
    ["Ann Lee 0:03", "Ann Lee", ""],
    ["The rent is due.", null, "Ann Lee"],
    ["We meet at 10:30 again.", null, "Ann Lee"],
    ["Bob 0:09", "Bob", ""],
    ["Yes", null, "Bob"],
    // Somebody whom Otter doesn't know.
    ["0:12", null, ""],
    ["Hello?", null, ""],
    ["Ann Lee 0:15", "Ann Lee", ""],
    // Names that could be sentences only tell who says what follows.
    ["dad  0:17", null, ""],
    ["Dinner!", null, "dad"],
    ["Transcribed by https://otter.ai", null, ""],
  ] as const;
  await writeDocx(join(folder, "Sync.docx"), said.map(([text]) => paragraph(text)).join(""));
  const { context } = await createPluginContext(folder);
  const { blocks } = await runPlugin(new OtterDocxPluginV2(), folder, context);
  const speakers = blocks
    .slice(1)
    .map(({ content, metadata }) => [
      content,
      readSpeaker(metadata)?.name ?? null,
      readSpeakerAbove(metadata),
    ]);
  expect(speakers).toEqual(said);
});

it("says why nothing could be imported", async () => {
  const folder = tempFolder();
  const { context } = await createPluginContext(folder);
  const importFolder = () => runPlugin(new OtterDocxPluginV2(), folder, context);
  await expect(importFolder()).rejects.toThrow("No Otter DOCX transcripts found to load");
  await writeDocx(join(folder, "Empty.docx"), paragraph(""));
  await expect(importFolder()).rejects.toThrow(/could be imported\. Empty\.docx: DOCX transcript/);
});

it("changes only what changed in the folder, wherever it lies", async () => {
  const vault = await createTestVault();
  const path = join(vault.folder, "meetings");
  await writeExport(path);
  await writeExport(join(path, "older"));
  const first = await importInThread(vault, "otter-docx", path);
  expect(first.statistics.activity).toMatchObject({ blocksAdded: 18 });
  const { annotations_marks: marks } = vault.client.db.get<{ annotations_marks: string }>(
    "SELECT annotations_marks FROM block WHERE content = 'Ann Lee 0:03'",
  )!;
  expect(marks).toContain('"strong"');
  // As earlier versions have stored it.
  vault.client.db.run("UPDATE block SET metadata = json_remove(metadata, '$.processed_data.speakerAbove')");

  const copy = join(vault.folder, "copy");
  cpSync(path, copy, { recursive: true });
  const unchanged = { blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 };
  const second = await importInThread(vault, "otter-docx", copy, first.datastoreGuid);
  expect(second.statistics.activity).toMatchObject(unchanged);

  await writeDocx(join(path, "Sync.docx"), [...TRANSCRIPT, paragraph("Bye")].join(""));
  writeFiles(path, { "older/Sync.docx": "no archive" });
  const third = await importInThread(vault, "otter-docx", path, first.datastoreGuid);
  expect(third.statistics.activity).toMatchObject({ ...unchanged, blocksAdded: 1 });
});

it("knows the recordings of a folder by their names", () => {
  const uidIn = (relativeDirectory: string) => recordingUidOf(stableId(relativeDirectory, "Sync"));
  const isIn = (uid: string) => recordingsIn("a b").some((beginning) => uid.startsWith(beginning));
  expect(["a b", "a b/c", "a", "a bc", ""].map((folder) => isIn(uidIn(folder)))).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
});
