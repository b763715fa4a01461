/*
 * Runs the attachment processor against real files in a temporary folder and blocks in a test
 * vault, and checks the text, token counts, pictures and warnings that come out. Two helpers make
 * the attachment specs: one writes a file and hands back a maker of specs for it, the other starts
 * a vault and adds a maker for its blocks. Each test builds its own files and blocks and shares
 * only the processor, which gets vault, messages and token limit with each call.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { startVaultActions, VAULT } from "../../../block-navigation/testing/start-vault-actions.ts";
import { provideDatabases } from "../testing/provide-databases.ts";
import { AttachmentProcessor } from "./attachment-processor.ts";
import type { AttachmentSpec, FileAttachmentConfig } from "./attachment-spec.ts";

const processor = new AttachmentProcessor();

/**
 * Writes the file once and returns a function, so that a test can attach the same file several
 * times with different settings. The given config is spread last and may replace even the path,
 * which is how a missing file is tried.
 */
function fileOf(name: string, content: string | Buffer) {
  const path = join(tempFolder(), name);
  writeFileSync(path, content);
  return (config: Partial<FileAttachmentConfig> = {}): AttachmentSpec => ({
    type: "file",
    config: { path, processingMode: "full", ...config },
  });
}

/**
 * The block resolver looks its databases up in the container instead of taking them as an
 * argument, so the databases of this vault are handed to provideDatabases before a block is
 * attached.
 */
async function startVault() {
  const vault = await startVaultActions(() => []);
  provideDatabases(vault.parts.dbInfra);
  // Specs carry block ids as text, while addBlock deals in numbers. The display name shows up
  // again as an attribute of block_content.
  const attach = (blockId: number, config = {}): AttachmentSpec => ({
    type: "block",
    display: "Plan",
    config: { blockId: String(blockId), includeText: true, includeMetadata: true, ...config },
  });
  return { ...vault, attach };
}

it("answers nothing for nothing", async () => {
  expect(await processor.processAttachments([])).toEqual({ formattedText: "", tokenCount: 0 });
});

// File, block, file goes in; both files come out first, because a kind takes the place of its
// first attachment. The second spec points to a.txt but is named c.md, and its MIME type follows
// that name.
it("writes each kind together, in the order in which the kinds came", async () => {
  const { addBlock, attach } = await startVault();
  const file = fileOf("a.txt", "A");
  const block = attach(addBlock("B", { metadata: '{"n":1}' }));
  const result = await processor.processAttachments([file(), block, file({ fileName: "c.md" })], {
    vaultId: VAULT,
  });
  const { blockId } = block.config as { blockId: string };
  const files = [
    `<file_content name="a.txt" mime_type="text/plain" processing="full">\nA\n</file_content>`,
    `<file_content name="c.md" mime_type="text/markdown" processing="full">\nA\n</file_content>`,
  ];
  const blocks = [
    `<block_content id="${blockId}" display="Plan">\nB\n</block_content>`,
    `<block_metadata id="${blockId}">\n{\n  "n": 1\n}\n</block_metadata>`,
  ];
  // One line break stands between elements of a kind, an empty line between kinds.
  expect(result.formattedText).toBe(`${files.join("\n")}\n\n${blocks.join("\n")}`);
  // Text and metadata of a block count as one piece, because they belong to one attachment.
  const read = [...files, blocks.join("\n")];
  // Tokens are estimated for each attachment and then added up, so the empty line between the
  // kinds isn't counted.
  expect(result.tokenCount).toBe(read.reduce((sum, text) => sum + estimateTokens(text), 0));
});

// A speaker is named when the speaker changes: the second line of the user follows without a
// heading.
it("says who spoke in a conversation", async () => {
  const { addBlock, attach } = await startVault();
  const container = addBlock("Ferry");
  const say = (content: string, subtype: string, properties = {}) =>
    addBlock(content, {
      container,
      ctime: Date.UTC(2024, 0, 5),
      metadata: JSON.stringify({ shape: ["chat", "turn"], entity: { type: "Turn", subtype, properties } }),
    });
  say("When does it leave?", "user");
  say("I mean today.", "user");
  say("At eight.", "assistant");
  // The line break in the name has to become a space, or the name would spill over into a line of
  // its own.
  say("Wait for me!", "message", { sender_name: "Mira\nKovač" });
  const { formattedText } = await processor.processAttachments([attach(container)], { vaultId: VAULT });
  expect(formattedText).toContain(
    [
      "Ferry",
      "User, 2024-01-05: When does it leave?",
      "I mean today.",
      "Assistant, 2024-01-05: At eight.",
      "Mira Kovač, 2024-01-05: Wait for me!",
    ].join("\n\n"),
  );
});

// The note is long through its 40 blocks, the mail through its own 20,000 characters. The two are
// cut in different ways and so need different directions for reading on.
it("reads as much of long entries as the model takes, and says how to read on", async () => {
  const { addBlock, attach } = await startVault();
  const note = addBlock("Diary");
  for (let day = 0; day < 40; day += 1) addBlock(`Day ${day}: ${"Rain. ".repeat(100)}`, { container: note });
  const mail = addBlock("Sun. ".repeat(4000));
  for (const entries of [[note], [mail], [note, mail]]) {
    const context = { vaultId: VAULT, maxAttachmentTokens: 4000, hasTool: () => true };
    const read = await processor.processAttachments(
      entries.map((id) => attach(id)),
      context,
    );
    // The other half is for what is read on.
    expect(read.tokenCount).toBeGreaterThan(1500);
    expect(read.tokenCount).toBeLessThanOrEqual(2000);
    // The title is the first block of the note.
    const lastDay = Number(
      read.formattedText
        .match(/Day \d+/g)
        ?.at(-1)
        ?.slice("Day ".length),
    );
    // The mail is cut inside its only block, so it is read again from the start, without an
    // offset. In the note, Day 12 is block 13 when the title is block 0; if it is the last day
    // shown, offset 13 passes over the title and Day 0 to Day 11 and begins with Day 12 again.
    const inputs = new Map([
      [mail, `rootId ${mail}`],
      [note, `rootId ${note}, offset ${lastDay + 1}`],
    ]);
    for (const id of entries) expect(read.formattedText).toContain(`vault.getDocument, ${inputs.get(id)}.]`);
  }
  // Of which each sign is a token.
  const letter = attach(addBlock("玫瑰".repeat(4000)));
  // No tool is offered here, so nothing is held back for reading on and the text may fill nearly
  // all 4000 tokens.
  const short = await processor.processAttachments([letter], { vaultId: VAULT, maxAttachmentTokens: 4000 });
  expect(short.tokenCount).toBeGreaterThan(3900);
  expect(short.tokenCount).toBeLessThanOrEqual(4000);
  // Without a limit in the context the default of 24,000 tokens holds, and the 8000 signs fit
  // whole; the tags make the text longer than that.
  const whole = await processor.processAttachments([letter], { vaultId: VAULT });
  expect(whole.formattedText.length).toBeGreaterThan(8000);
});

// Three of the four blocks leave no trace: one is denied to the AI, one has an id that was never
// added, and one has neither text nor metadata.
it("shows of blocks what was asked for, and nothing of those that are kept away from the AI", async () => {
  const { addBlock, addDatastore, attach } = await startVault();
  const secret = addBlock("Secret", { datastore: addDatastore({ ai_access: "denied" }) });
  const long = attach(addBlock("x".repeat(100), { metadata: "no JSON" }), { summarize: true, maxTokens: 10 });
  const attachments = [attach(secret), attach(999), attach(addBlock("", { metadata: "" })), long];
  const { formattedText, metadata } = await processor.processAttachments(attachments, { vaultId: VAULT });
  expect(formattedText).toContain(
    `>\n${"x".repeat(37)}\n[... summarized ...]\n\n[Only a part stands here.]\n</block_content>`,
  );
  // Metadata that doesn't parse as JSON is passed on as it was stored.
  expect(formattedText).toContain(">\nno JSON\n</block_metadata>");
  // The pattern matches opening tags alone, so two matches mean the text and the metadata of the
  // long block.
  expect(formattedText.match(/<block_\w+/g)).toHaveLength(2);
  // Blocks that are kept away or missing cause no warning, so a model isn't told that something
  // was withheld.
  expect(metadata).toBeUndefined();
  // Without a vault the group ends early, with one warning for all four blocks.
  expect(await processor.processAttachments(attachments)).toMatchObject({
    formattedText: "",
    metadata: { warnings: ["Block attachments require vault context"] },
  });
});

it("reads of a file no more than it may", async () => {
  // 250 + 1 + 250 makes 501 bytes, one more than the limits tried below. The dash in the middle
  // shows whether the text was read whole.
  const file = fileOf("long.txt", `${"a".repeat(250)}-${"b".repeat(250)}`);
  const read = async (config: Partial<FileAttachmentConfig>) =>
    (await processor.processAttachments([file(config)])).formattedText;
  expect(await read({ processingMode: "summary" })).toContain(
    `\n${"a".repeat(250)}\n[... middle content omitted ...]\n${"b".repeat(250)}\n`,
  );
  expect(await read({ maxSize: 500 })).toContain(
    "File exceeds 500 bytes (size: 501). Provide a smaller file",
  );
  // Zero means no limit, so the dash is there again.
  expect(await read({ maxSize: 0 })).toContain("a-b");
  // Metadata mode doesn't compare sizes, so even a limit of one byte changes nothing.
  expect(await read({ processingMode: "metadata", maxSize: 1 })).toMatch(
    /"fileName": "long.txt",\n {2}"size": 501,\n {2}"modified": "[\dT:.-]+Z",\n {2}"created": .+\n {2}"mimeType": "text\/plain"/,
  );
  // A file that can't be read is logged and dropped, with no text in its place.
  expect(await read({ path: "/missing.txt" })).toBe("");
});

// Three images give three references but a single picture: the one with a URL has no data to pass
// on, and the described one is marked as not to be seen.
it("shows pictures to models that see them, and tells what can't be shown", async () => {
  const image = (source: object, config = {}) =>
    ({ type: "image", config: { source, multiModal: true, ...config } }) as AttachmentSpec;
  const picture = { type: "base64", data: "AAAA", mimeType: "image/gif" };
  const described = image(picture, { altText: "A cat", multiModal: false });
  expect(
    await processor.processAttachments([image(picture), image({ type: "url" }), described]),
  ).toMatchObject({
    formattedText: [
      `<image_reference source="base64" multi_modal="true" />`,
      `<image_reference source="url" multi_modal="true" />`,
      `<image_context>\n<image_reference alt="A cat" source="base64" multi_modal="false" />`,
      "<description>A cat</description>\n</image_context>",
    ].join("\n"),
    multiModalContent: [{ type: "image", data: "AAAA", mimeType: "image/gif" }],
  });
  // A path that can't be read fails the image group, which then consists of a warning.
  const missing = await processor.processAttachments([
    image({ type: "path", path: "/home/ada/missing.png" }),
  ]);
  expect(missing.metadata?.warnings).toEqual([
    expect.stringMatching(/^Failed to process image attachment: Error: /),
  ]);
  // Looks through the whole result, not just the warning, for the folder of the file.
  expect(JSON.stringify(missing)).not.toContain("/home/");
});

// The second reply names a message that isn't in the conversation and vanishes without a warning.
// The timestamp is known but wasn't asked for, so its attribute is missing.
it("quotes the messages that are answered", async () => {
  const reply = (messageId: string, includeRole: boolean): AttachmentSpec => ({
    type: "reply",
    config: { messageId, threadId: "thread", includeTimestamp: false, includeRole },
  });
  const messages = [{ id: "m1", content: "Hello", timestamp: "2026-01-01", role: "user" }];
  const { formattedText } = await processor.processAttachments([reply("m1", true), reply("m2", true)], {
    messages,
  });
  expect(formattedText).toBe(`<reply_to_message id="m1" role="user">\nHello\n</reply_to_message>`);
});
