/*
 * Drives FilesystemHandlers through its channels on a test desktop, with real files in temporary
 * folders and mocked dialogs and clipboard. The helper that asks sends answers through the bridge
 * codec, so the expectations see what the window would see. A new desktop and folder are made
 * before each test. The tests that store settings or write through the file system first bind the
 * services that the handlers look up.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createBridgeCodec } from "../../../../../shared/bridge-codec.ts";
import {
  FilesystemIpcChannel as Channel,
  type PathNode,
  type PathValidation,
} from "../../../../../shared/channels/filesystem.ts";
import { EncodedAnswer } from "../../../../../shared/encoded-answer.ts";
import { writeChatModel } from "../../../../../tests/support/tiny-models/write-chat-model.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { addUser, tempActorsDatabase } from "../../../database/testing/temp-actors-database.ts";
import { SystemStorageAdapter } from "../../../filesystem/adapters/system-storage-adapter.ts";
import { tempFileSystem } from "../../../filesystem/api/testing/temp-file-system.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { HandlersDesktop } from "../testing/handlers-desktop.ts";
import { FilesystemHandlers } from "./filesystem-handlers.ts";

const codec = createBridgeCodec();

let desktop: HandlersDesktop;
let folder: string;

beforeEach(() => {
  desktop = new HandlersDesktop();
  desktop.start(FilesystemHandlers);
  folder = tempFolder();
});

afterEach(() => desktop.shutdown());

/** The answer as the window gets it. */
async function ask<Answer>(channel: string, payload?: unknown): Promise<Answer> {
  const answer = await desktop.requests.invoke(channel, payload);
  // Some handlers answer with JSON that is already encoded, so only its bytes are turned into
  // text; other answers are encoded here. Both then take the same way through decode, which also
  // brings dates back as Date objects.
  const message = answer instanceof EncodedAnswer ? String(Buffer.from(answer.json)) : codec.encode(answer);
  return codec.decode(message) as Answer;
}

/**
 * Writes into the current test's folder and gives the full path. Folders within the name must
 * exist already, since writeFileSync makes none.
 */
function write(name: string, content: string | Uint8Array): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
}

describe("validate-path", () => {
  it.each([
    ["iMessage", "~/Library/Messages/chat.db", `${homedir()}/Library/Messages/chat.db`],
    ["iMessage", "file://Library/Messages", `${homedir()}/Library/Messages`],
    ["iMessage", "/Users/ada/a.jpg", "/Users/ada/a.jpg"],
    ["Telegram", "file:///nowhere/export", "/nowhere/export"],
    ["imessage", "nowhere/x", "nowhere/x"],
  ])("finds the %s path %s", async (datasource, path, fullPath) => {
    // Only fullPath is compared, because whether these places exist depends on the computer that
    // runs the test.
    expect(await ask(Channel.VALIDATE_PATH, { datasource, path })).toMatchObject({ fullPath });
  });

  it("finds the uploads of a graph", async () => {
    const payload = {
      datasource: "Roam Research",
      path: "local-asset://graph1/abc.png",
      fileName: "abc.png",
    };
    // The upload doesn't exist, so the answer still names the place but has no metadata. The
    // pattern leaves open where the folder of the graphs lies.
    expect(await ask(Channel.VALIDATE_PATH, payload)).toEqual({
      validPath: false,
      fullPath: expect.stringMatching(/Roam Research\/local-graph-uploads\/graph1\/uploads\/abc\.png$/),
      metadata: {},
    });
  });

  it("describes a whole folder, although links lead in circles, twice to one place or nowhere", async () => {
    mkdirSync(join(folder, "notes/deep"), { recursive: true });
    write("notes/deep/a.md", "text");
    const outside = tempFolder();
    writeFileSync(join(outside, "b.md"), "");
    // The four links cover different cases: "circle" leads back to the folder being described,
    // "shortcut" to a folder that is also reached directly, "outside" to a second temporary folder
    // and "lost" to nothing.
    symlinkSync(folder, join(folder, "notes/circle"));
    symlinkSync(join(folder, "notes/deep"), join(folder, "shortcut"));
    symlinkSync(outside, join(folder, "outside"));
    symlinkSync("/nowhere", join(folder, "lost"));

    const { validPath, metadata } = await ask<PathValidation>(Channel.VALIDATE_PATH, { path: folder });
    // Reduces a node to its name, or to a list of the name and its children's outlines if it has
    // children. An empty folder thus becomes ["circle"], which tells it from a file. Sorting makes
    // the result independent of the order in which the folder was read.
    const outline = ({ name, children }: PathNode): unknown =>
      children ? [name, ...children.map(outline).toSorted()] : name;
    expect(validPath).toBe(true);
    expect(metadata.updatedAt).toBeInstanceOf(Date);
    // "circle" and "shortcut" stay in the tree as folders without children, so "deep" is described
    // once, in its real place. "outside" is followed, since its target is met nowhere else, and
    // "lost" is left out.
    expect((metadata as PathNode).children!.map(outline).toSorted()).toEqual([
      ["notes", ["circle"], ["deep", "a.md"]],
      ["outside", "b.md"],
      ["shortcut"],
    ]);
  });

  it("describes no more of a large folder than is wanted, beginning at its top", async () => {
    mkdirSync(join(folder, "a/deep"), { recursive: true });
    write("a/deep/far.md", "text");
    write("b.md", "text");
    // Three entries are used up by "a", "b.md" and "deep", so "far.md" is the fourth and left out.
    // Going down before going across would have taken "a", "deep" and "far.md" and missed "b.md".
    const request = { path: folder, mostEntries: 3 };
    const { metadata } = await ask<PathValidation>(Channel.VALIDATE_PATH, request);
    // Sorting by name puts the folder "a" first, so its child "deep" is expected with an empty
    // list of children.
    const [deep, ...others] = (metadata as PathNode).children!.toSorted((a, b) => (a.name < b.name ? -1 : 1));
    expect(deep!.children).toMatchObject([{ name: "deep", children: [] }]);
    expect(others).toMatchObject([{ name: "b.md" }]);
  });
});

// In the second row the file name has no dot, so the last dot is the one in the folder "a.b" and
// the type runs on across the slash.
it.each([
  ["archive.tar.gz", "gz"],
  ["a.b/README", "b/README"],
])("get-file-metadata takes the type of %s from its last dot", async (name, type) => {
  mkdirSync(join(folder, "a.b"));
  const path = write(name, "text");
  const metadata = await ask(Channel.GET_FILE_METADATA, { path });
  expect(metadata).toMatchObject({ path, type, size: 4, isDirectory: false });
});

it("copy-file puts texts on the clipboard and refuses what has no form there", async () => {
  // The upper-case ending shows that the extension is compared without regard to case.
  expect(await ask(Channel.COPY_FILE, { path: write("a.MD", "text") })).toEqual({
    success: true,
    type: "text",
  });
  expect(desktop.clipboard.writeText).toHaveBeenCalledWith("text");
  // In Latin-1 "ü" and "ß" are single bytes that are not valid UTF-8 here, so the text only comes
  // out right if the reader doesn't take UTF-8 for granted.
  await ask(Channel.COPY_FILE, { path: write("old.txt", Buffer.from("Grüße", "latin1")) });
  expect(desktop.clipboard.writeText).toHaveBeenLastCalledWith("Grüße");
  const refusal = { success: false, error: "Unsupported file type for clipboard operation" };
  expect(await ask(Channel.COPY_FILE, { path: write("notes", "") })).toEqual(refusal);
  // The ending passes the check, so this failure comes from reading the file. It must arrive as an
  // answer and not as a rejection.
  const missing = { path: join(folder, "gone.txt") };
  expect(await ask(Channel.COPY_FILE, missing)).toMatchObject({ success: false });
});

describe("select-files", () => {
  it("lets the user choose among files of the wanted kinds", async () => {
    const choice = { canceled: false, filePaths: ["/a.zip", "/b.zip"] };
    desktop.openDialog.mockResolvedValue(choice);
    const filters = [{ name: "Exports", extensions: ["zip", "tar.gz"] }];
    expect(await ask(Channel.SELECT_FILES, { multiple: true, filters })).toEqual(choice);
    expect(desktop.openDialog).toHaveBeenLastCalledWith(
      expect.objectContaining({
        title: "Select Files",
        filters,
        properties: ["openFile", "multiSelections"],
      }),
    );
    // Without a payload the defaults apply: a single file and the title in the singular.
    await ask(Channel.SELECT_FILES);
    expect(desktop.openDialog).toHaveBeenLastCalledWith(
      expect.objectContaining({ title: "Select File", properties: ["openFile"] }),
    );
  });

  // The first payload has a key that the strict schema doesn't know, the second an extension with
  // characters outside its pattern. Both fail before the dialog is opened.
  it.each([{ defaultPath: "/etc" }, { filters: [{ name: "All", extensions: ["txt | *"] }] }])(
    "shows no dialog for %j",
    async (payload) => {
      expect(await ask(Channel.SELECT_FILES, payload)).toBeUndefined();
      expect(desktop.openDialog).not.toHaveBeenCalled();
    },
  );
});

describe("save-file", () => {
  it("replaces the file that the user agreed to lose", async () => {
    const path = write("new.txt", "new");
    // The old text is longer than the new one, so writing over it without shortening the file
    // would leave a tail behind and fail the comparison.
    const filePath = write("old.txt", "old and longer");
    desktop.saveDialog.mockResolvedValue({ canceled: false, filePath });
    expect(await ask(Channel.SAVE_FILE, { path })).toMatchObject({ state: "success", data: filePath });
    expect(readFileSync(filePath, "utf8")).toBe("new");
  });

  it("never tells of a file that was not saved", async () => {
    const path = write("new.txt", "new");
    desktop.saveDialog.mockResolvedValueOnce({ canceled: true });
    expect(await ask(Channel.SAVE_FILE, { path })).toEqual({
      state: "error",
      message: "No file selected",
      data: null,
    });
    // The chosen folder doesn't exist. Unlike the cancelled dialog above, this failure rejects the
    // call.
    desktop.saveDialog.mockResolvedValueOnce({ canceled: false, filePath: join(folder, "gone/new.txt") });
    await expect(ask(Channel.SAVE_FILE, { path })).rejects.toThrow("ENOENT");
    // Neither a partial nor a temporary file may remain beside the source.
    expect(readdirSync(folder)).toEqual(["new.txt"]);
  });
});

it("fs:writeFile writes texts anywhere but where the system lives", async () => {
  const { infrastructure } = tempFileSystem();
  // The adapter stands behind "system" so that the write reaches the real disk, where readFileSync
  // looks for it.
  infrastructure.vfs.registerProvider("system", new SystemStorageAdapter());
  desktop.bind(ServiceTokens.FileSystemInfra, infrastructure as never);
  desktop.bind(ServiceTokens.ContextInfra, { appContext: (await tempActorsDatabase()).context });
  // The space, "#" and "%" would be misread if the path were treated as an address without being
  // escaped.
  const path = join(folder, "C# 100%.md");
  expect(await ask(Channel.WRITE_FILE, { path, content: "text" })).toEqual({ state: "success" });
  expect(readFileSync(path, "utf8")).toBe("text");
  // A place of the system rejects with its path in the message. The relative path below is already
  // refused by the request's schema and so comes back as an error state.
  await expect(ask(Channel.WRITE_FILE, { path: "/etc/kestrune-test", content: "" })).rejects.toThrow("/etc");
  expect(await ask(Channel.WRITE_FILE, { path: "notes/a.md", content: "" })).toMatchObject({
    state: "error",
  });
});

it("choose-image keeps a copy of the picture at an address that the window can load", async () => {
  desktop.openDialog.mockResolvedValue({ canceled: false, filePaths: [write("me.jpg", "picture")] });
  const { state, data } = await ask<{ state: string; data: string }>(Channel.CHOOSE_IMAGE);
  expect(state).toBe("success");
  // Taking off the scheme and host leaves a path on the disk, which can be read to compare the
  // copy with the picture.
  const copy = data.replace("kestrune://local/", "");
  expect(copy).toMatch(/\/config\/profile\/\d+\.jpg$/);
  expect(readFileSync(copy, "utf8")).toBe("picture");
});

describe("local model files", () => {
  let database: DatabaseAPI;
  // Has the four letters with which a GGUF file begins, then zeros up to the wanted size. The
  // version that follows the letters therefore reads as 0.
  const model = (size = 2048) => Buffer.concat([Buffer.from("GGUF"), Buffer.alloc(size - 4)]);

  // Gives undefined while nothing is stored for anna, which the tests of refusals rely on.
  async function storedPreferences(): Promise<unknown> {
    return (await new SettingsStorage(database.infra).getUserSettings("anna"))?.preferences;
  }

  beforeEach(async () => {
    database = await tempActorsDatabase();
    addUser(database, "anna", true);
    desktop.bind(ServiceTokens.DatabaseInfra, database.infra);
    // Anna is the active user, so a request in another name can be told apart.
    const getActiveUserContext = async () => ({ actorId: "anna" });
    desktop.bind(ServiceTokens.ContextInfra, { contextService: { getActiveUserContext } } as never);
  });

  // An undefined path plays a dialog that the user cancelled. The answer holds for one dialog, so
  // each call sets up its own.
  function choose(path: string | undefined, channel: string): Promise<unknown> {
    desktop.openDialog.mockResolvedValueOnce({ canceled: !path, filePaths: path ? [path] : [] });
    return ask(channel, { userId: "anna" });
  }

  it("are stored by the place to which their links lead", async () => {
    // The link ends in ".gguf" but its target in ".GGUF". The answers and the stored settings must
    // name the target.
    const path = join(folder, "gemma-4-E4B-it-Q4_K_M.GGUF");
    writeChatModel(path, { replies: [{ text: "Hello." }] });
    symlinkSync(path, join(folder, "link.gguf"));
    const refreshProviders = vi.fn();
    desktop.bind(ServiceTokens.AgentService, { refreshProviders });
    for (const channel of [Channel.SELECT_AND_SAVE_EMBEDDING_MODEL, Channel.SELECT_AND_SAVE_GEMMA_MODEL]) {
      expect(await choose(join(folder, "link.gguf"), channel)).toEqual({ ok: true, path });
    }
    expect(await storedPreferences()).toEqual({
      "local-embedding-model-path": path,
      "local-gemma-model-path": path,
    });
    // Two models are saved, yet the providers are refreshed once.
    expect(refreshProviders).toHaveBeenCalledOnce();
  });

  // Each row is refused with a different message. The first two names don't name a Gemma model
  // either, so they also show that size and ending are judged before the name.
  it.each([
    ["a.gguf", 512, "file too small to be a GGUF model"],
    ["a.bin", 2048, "extension must be .gguf"],
    ["gemma-4-e4b.gguf", 2048, "file name does not tell a Gemma 4 instruct model"],
    ["gemma-4-e4b-it.gguf", 2048, "This model file can't be used: unsupported GGUF version 0"],
  ])("are refused without a trace: %s of %d bytes", async (name, size, error) => {
    const answer = await choose(write(name, model(size)), Channel.SELECT_AND_SAVE_GEMMA_MODEL);
    expect(answer).toEqual({ ok: false, error });
    // A cancelled choice is no success but carries no error text, which tells it from a refused
    // file.
    expect(await choose(undefined, Channel.SELECT_AND_SAVE_GEMMA_MODEL)).toEqual({ ok: false });
    expect(await storedPreferences()).toBeUndefined();
  });

  it("of the utility runtime are stored for the active user only, once inspected", async () => {
    const path = write("a.gguf", model());
    const save = (userId: string) => ask(Channel.VALIDATE_AND_SAVE_UTILITY_MODEL, { userId, path });
    // No inspector is bound yet, so even the active user's file can't be stored.
    expect(await save("anna")).toMatchObject({ ok: false });
    desktop.bind(ServiceTokens.UtilityModelInspector, {
      // This inspector accepts any file, so the refusal of bert below can only come from the user
      // check.
      inspectUtilityModelFile: async () => ({ ok: true, realpath: path }),
    });
    expect(await save("bert")).toEqual({ ok: false, error: "user mismatch" });
    expect(await storedPreferences()).toBeUndefined();
    expect(await save("anna")).toEqual({ ok: true, path });
    expect(await storedPreferences()).toEqual({ "local-gguf-utility-model-path": path });
  });
});
