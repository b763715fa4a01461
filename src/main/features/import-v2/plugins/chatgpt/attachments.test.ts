/*
 * Runs the whole ChatGPT plugin on small exports written to a temporary folder, and checks which
 * files become resources, what they are called and which message owns them. The cases go through
 * `importWithFiles`, which takes raw messages and file contents by path, and gives back logs,
 * blocks, resources and the source analysis. File names carry the ids that messages point to, so
 * names and pointers have to be changed together.
 */
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { collect } from "../../framework/testing/collect.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { ChatGPTPluginV2 } from "./chatgpt-plugin-v2.ts";
import { rawConversation, writeExport } from "./testing/sample-export.ts";

/**
 * The capital F at the end makes sure that conversation folders are matched in either case.
 */
const CONVERSATION = "0a1b2c3d-0000-4000-8000-00000000000F";
const WAV = Buffer.from("RIFF\0\0\0\0WAVEfmt ");
/**
 * Latin-1 keeps `\x89` a single byte; as UTF-8 it would become two, and the PNG signature would be
 * broken.
 */
const PNG = Buffer.from("\x89PNG\r\n\x1a\n and more", "latin1");

const image = (asset_pointer: string, fields: object = {}) => ({
  role: "user",
  content: {
    content_type: "multimodal_text",
    parts: [{ content_type: "image_asset_pointer", asset_pointer, ...fields }],
  },
});

async function importWithFiles(
  messages: Parameters<typeof rawConversation>[1],
  files: Record<string, unknown>,
) {
  const folder = tempFolder();
  writeExport(folder, { "conversations.json": [rawConversation("c", messages)], ...files });
  // Points nowhere, so every import meets a file that can't be read. Because of its `.png` only
  // one root scan takes it, hence a single warning.
  symlinkSync(join(folder, "nowhere"), join(folder, "file-0broken-a.png"));
  const { context, logs } = await createPluginContext(folder);
  const { result, find } = await runPlugin(new ChatGPTPluginV2(), folder, context);
  const resources = await collect(result.resources!.stream());
  return {
    logs,
    find,
    resources,
    analysis: result.metadata?.sourceAnalysis,
    named: (name: string) => resources.filter(({ sourcePath }) => sourcePath.endsWith(name)),
  };
}

// No message refers to a file here, so `referencedBy` stays the name made of prefix and uid, in
// the order of the scans. Twelve files give eleven resources: `deeper` lies one level too low,
// `11111111` is no UUID, and `file-U1-notes.md` is taken by two scans.
it("finds the files of an export wherever they lie, and tells their types", async () => {
  const { logs, resources, named } = await importWithFiles([], {
    "dalle-generations/file-D1-x.webp": "a",
    "file-U1-notes.md": "b",
    "file-U2.dat": PNG,
    "file_ab1.png": PNG,
    "file_ab2.DAT": WAV,
    file_ab3: PNG,
    "file_ab4-report.pdf": "%PDF-",
    "user-1/file-U3-list.csv": "c",
    "user-1/deeper/file-U4-list.csv": "left out",
    [`${CONVERSATION}/audio/file_ab5.dat`]: WAV,
    [`${CONVERSATION}/audio/voice.wav`]: WAV,
    "11111111/audio/voice.mp3": "left out",
  });
  expect(resources.map(({ referencedBy }) => referencedBy)).toEqual([
    "chatgpt_resource_dalle_generation-file-D1-x.webp",
    "chatgpt_attachment_user_upload-file-U1-notes.md",
    "chatgpt_attachment_user_upload-file_ab4-report.pdf",
    "chatgpt_dalle_dalle_root-file_ab1.png",
    "chatgpt_attachment_dalle_dat-file-U2.dat",
    "chatgpt_attachment_audio-file_ab2.DAT",
    "chatgpt_attachment_system_noext-file-U1-notes.md",
    "chatgpt_attachment_dalle_noext-file_ab3",
    "chatgpt_resource_user_upload-file-U3-list.csv",
    "chatgpt_resource_audio_recording-file_ab5.dat",
    "chatgpt_resource_audio_recording-voice.wav",
  ]);
  expect(named("file_ab2.DAT")).toMatchObject([{ mimeType: "audio/wav", originalName: "file_ab2.wav" }]);
  expect(named("file_ab5.dat")).toMatchObject([{ mimeType: "audio/wav", originalName: "file_ab5.wav" }]);
  expect(named("file_ab3")).toMatchObject([{ resourceType: "image", originalName: "file_ab3.png" }]);
  expect(logs).toEqual(["[ChatGPT] Failed to read an attachment"]);
});

// The first `unknown` image has `dalle` data and is found by its size of 2 bytes, where
// `file_ab3.png` comes before `file_ab4.png`. The second lacks that data, so its size isn't used
// and it counts as missing. The cat appears in the first and the last message, and the last one
// owns it.
it("shows a message with its files as they will be stored", async () => {
  const messages = [
    image("file-service://file-U1"),
    image("sediment://file_ab2"),
    image("sediment://unknown", { size_bytes: 2, metadata: { dalle: { gen_id: "g" } } }),
    image("sediment://unknown", { size_bytes: 2 }),
    image("file-service://file-U1"),
  ];
  const { find, named, analysis } = await importWithFiles(messages, {
    "file-U1-cat.jpeg": "cat",
    file_ab2: PNG,
    "file_ab3.png": "22",
    "file_ab4.png": "44",
  });
  const cat = named("cat.jpeg")[0]!;
  const drawing = named("file_ab2")[0]!;
  const uri = `res://${cat.sha256}.jpeg`;
  expect(find("c-m0")?.metadata).toMatchObject({
    component_entities: [{ entity_properties: { resource_uri: uri, sha256: cat.sha256 } }],
    display_metadata: { resourceRefs: [{ sha256: cat.sha256, uri, originalName: "file-U1-cat.jpeg" }] },
  });
  expect(find("c-m1")?.metadata.display_metadata.resourceRefs[0].uri).toBe(`res://${drawing.sha256}.png`);
  expect(find("c-m3")?.metadata.display_metadata).not.toHaveProperty("resourceRefs");
  expect(analysis).toMatchObject({ resources: { missing: { imageCount: 1, fileCount: 0 } } });
  const owners = ["cat.jpeg", "file_ab2", "file_ab3.png", "file_ab4.png"].map(
    (name) => named(name)[0]?.referencedBy,
  );
  expect(owners).toEqual(["c-m4", "c-m1", "c-m2", "chatgpt_dalle_dalle_root-file_ab4.png"]);
});

// The export's own list wins over the message, so `file_ab2.dat` becomes `report.docx` and not
// `old.docx`. The 4 listed for `file-U4.dat` is no name, so the content decides and gives `.zip`.
// The name `cat` has no extension and gets `.png` from the bytes.
it("calls files as those did who attached them", async () => {
  const zip = "PK\x03\x04 and more";
  const attachments = [
    { id: "file-U1", name: "notes.md" },
    { id: "file_ab2", name: "old.docx" },
    { id: "file-U3", name: "cat" },
  ];
  const { find, resources } = await importWithFiles(
    [{ role: "user", content: "Read this", metadata: { attachments } }],
    {
      "conversation_asset_file_names.json": { "file_ab2.dat": "report.docx", "file-U4.dat": 4 },
      "file-U1.dat": "tea",
      "file_ab2.dat": zip,
      "file-U3-cat": PNG,
      "file-U4.dat": zip,
    },
  );
  // `file-U3-cat` is taken by two scans and would appear twice without the set.
  const names = new Set(resources.map(({ originalName }) => originalName));
  expect([...names].sort()).toEqual(["cat.png", "file-U4.zip", "notes.md", "report.docx"]);
  const { resourceRefs } = find("c-m0")!.metadata.display_metadata;
  expect(resourceRefs).toMatchObject([
    { originalName: "notes.md", uri: expect.stringMatching(/\.md$/) },
    { originalName: "report.docx", uri: expect.stringMatching(/\.docx$/) },
    { originalName: "cat.png", uri: expect.stringMatching(/\.png$/) },
  ]);
});

// `U2` lacks the `file-` of its file's name and is found through the forms of `assetIdsOf`. `lost`
// matches no file: its entity stays without a uri and counts as one missing file. `resourceRefs`
// must hold just the other two, as `toMatchObject` compares the lengths of arrays.
it("links the documents that a message only lists", async () => {
  const attachments = [{ id: "file-U1", name: "plan.pdf" }, { id: "U2", name: "notes.txt" }, { id: "lost" }];
  const { find, named, analysis } = await importWithFiles(
    [{ role: "user", content: "Read this", metadata: { attachments } }],
    { "file-U1-plan.pdf": "%PDF-", "file-U2-notes.txt": "tea" },
  );
  const plan = named("plan.pdf")[0]!;
  const notes = named("notes.txt")[0]!;
  expect([plan.referencedBy, notes.referencedBy]).toEqual(["c-m0", "c-m0"]);
  expect(analysis).toMatchObject({ resources: { missing: { imageCount: 0, fileCount: 1 } } });
  expect(find("c-m0")?.metadata).toMatchObject({
    component_entities: [
      { entity_type: "Pdf", entity_properties: { resource_uri: `res://${plan.sha256}.pdf` } },
      { entity_type: "File", entity_properties: { resource_uri: `res://${notes.sha256}.txt` } },
      { entity_type: "File", entity_properties: { asset_id: "lost" } },
    ],
    display_metadata: { resourceRefs: [{ sha256: plan.sha256 }, { sha256: notes.sha256 }] },
  });
});
