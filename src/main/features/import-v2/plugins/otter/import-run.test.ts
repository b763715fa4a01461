import { cpSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";
import { OtterPluginV2 } from "./otter-plugin-v2.ts";

const FILES = {
  "2024-03-12 Sync.txt": "Ann Lee  0:03\nSee https://a.example, Bob.\n\nMore of it.\n\nBob  1:05\nYes",
  "team/2024-03-12 Sync.txt": "Another",
  "team/2024-03-12 Sync-1.txt": "",
  "team/LOUD.TXT": "0:00\nNo names here",
  "notes.md": "no transcript",
};

it("makes a conversation of each transcript", async () => {
  const folder = tempFolder();
  writeFiles(folder, FILES);
  const { context, warnings, unread } = await createPluginContext(folder);
  const { blocks, find, result } = await runPlugin(new OtterPluginV2(), folder, context);

  expect(blocks.map(({ source_uid, content }) => [source_uid, content])).toEqual([
    ["2024-03-12 Sync", "2024-03-12 Sync"],
    ["2024-03-12 Sync//0", "Ann Lee  0:03\nSee https://a.example, Bob."],
    ["2024-03-12 Sync//1", "More of it."],
    ["2024-03-12 Sync//2", "Bob  1:05\nYes"],
    ["team/2024-03-12 Sync-1", "2024-03-12 Sync-1"],
    ["team/2024-03-12 Sync", "2024-03-12 Sync"],
    ["team/2024-03-12 Sync//0", "Another"],
    ["team/LOUD.TXT", "LOUD"],
    ["team/LOUD.TXT//0", "0:00\nNo names here"],
  ]);
  const day = Date.UTC(2024, 2, 12);
  expect(find("2024-03-12 Sync")).toMatchObject({
    ctime: day,
    mtime: day,
    container: null,
    is_entry: 1,
    metadata: {
      entity: { type: "Conversation", properties: { turn_count: 3, created_at: "2024-03-12T00:00:00.000Z" } },
      shape: ["chat", "container", "transcript"],
    },
  });
  expect(find("2024-03-12 Sync//0")).toMatchObject({
    ctime: day,
    container: "2024-03-12 Sync",
    sequence: 0,
    metadata: {
      entity: { type: "Turn", properties: { speaker: "Ann Lee", turn_index: 0 } },
      shape: ["chat", "turn", "segment", "speaker-known"],
      propertyFlags: { hasLink: true },
      component_entities: [
        {
          component_id: "comp_url_000",
          entity_properties: { url: "https://a.example," },
          position_in_content: 18,
        },
      ],
      processed_data: { speaker: "Ann Lee", timestamp: "0:03" },
    },
  });
  const nameless = find("team/LOUD.TXT//0")!;
  expect(nameless).toMatchObject({ ctime: 0, metadata: { processed_data: { timestamp: "0:00" } } });
  expect(nameless.metadata.shape).toContain("speaker-unknown");
  expect(result.metadata).toMatchObject({
    blockCount: 9,
    meetingsProcessed: 4,
    segmentsProcessed: 5,
    sourceAnalysis: { totalTranscripts: 4, totalSegments: 3 },
  });
  expect([warnings, unread]).toEqual([[], []]);
});

it("names what can't be read, and imports the rest", async () => {
  const folder = tempFolder();
  writeFiles(folder, { "a.txt": "Here" });
  symlinkSync(join(folder, "gone"), join(folder, "linked.txt"));
  symlinkSync(folder, join(folder, "circle"));
  const { context, warnings, unread } = await createPluginContext(folder);
  const { blocks } = await runPlugin(new OtterPluginV2(), folder, context);
  expect(blocks).toHaveLength(2);
  expect(warnings.map(({ message }) => message)).toEqual([
    "The transcript “linked.txt” could not be imported.",
  ]);
  expect(unread).toEqual([{ uid: "linked" }]);
});

it("refuses a folder without transcripts", async () => {
  const folder = tempFolder();
  writeFiles(folder, { "a.md": "" });
  const { context } = await createPluginContext(folder);
  const run = runPlugin(new OtterPluginV2(), folder, context);
  await expect(run).rejects.toThrow("No transcript files found to process");
});

it("changes only what changed in the folder, wherever it lies", async () => {
  const vault = await createTestVault();
  const path = join(vault.folder, "meetings");
  writeFiles(path, FILES);
  const first = await importInThread(vault, "otter", path);
  expect(first.statistics.activity).toMatchObject({ blocksAdded: 9 });

  const copy = join(vault.folder, "copy", "elsewhere");
  cpSync(path, copy, { recursive: true });
  const second = await importInThread(vault, "otter", copy, first.datastoreGuid);
  expect(second.statistics.activity).toMatchObject({
    blocksAdded: 0,
    blocksModified: 0,
    blocksDeleted: 0,
    blocksUnchanged: 9,
  });

  writeFiles(path, { "team/2024-03-12 Sync.txt": "Another\n\nAnd more" });
  rmSync(join(path, "team/2024-03-12 Sync-1.txt"));
  const third = await importInThread(vault, "otter", path, first.datastoreGuid);
  expect(third.statistics.activity).toMatchObject({ blocksAdded: 1, blocksModified: 1, blocksDeleted: 0 });
});

it("leaves the transcripts alone that came from another folder", async () => {
  const vault = await createTestVault();
  writeFiles(vault.folder, { "May/Sync.txt": "Yes", "May/Plan.txt": "No", "June/Sync 2.txt": "Maybe" });
  const { datastoreGuid } = await importInThread(vault, "otter", join(vault.folder, "May"));
  const { statistics } = await importInThread(vault, "otter", join(vault.folder, "June"), datastoreGuid);
  expect(statistics).toMatchObject({
    activity: { blocksAdded: 2, blocksDeleted: 0 },
    missingParts: { names: ["May"] },
  });
});
