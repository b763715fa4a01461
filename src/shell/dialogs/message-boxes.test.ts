/*
 * Runs message boxes in a real browser and answers them with keys sent into their pages. One
 * browser and one set of windows serve all the tests; they are built once, in an order where each
 * part gets the ones before it. `open` hands back the box's window, a way to press keys and the
 * pending answer, and each test then ends its own box.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import type { MessageBoxOptions } from "../api/dialogs.ts";
import { BrowserProcess } from "../browser/browser-process.ts";
import { HelperExtension } from "../browser/helper-extension.ts";
import { OriginServer } from "../browser/origin-server.ts";
import { Schemes } from "../browser/schemes.ts";
import { BrowserWindows } from "../windows/browser-windows.ts";
import { Requests } from "../windows/requests.ts";
import { MessageBoxes } from "./message-boxes.ts";
import { QuestionWindows } from "./question-windows.ts";

/**
 * Hooks don't follow `testTimeout`, so the start of the browser gets a limit of its own.
 */
const START_TIMEOUT_MS = 40_000;
vi.setConfig({ testTimeout: 20_000 });

let folder: string;
let server: OriginServer;
let browser: BrowserProcess;
let windows: BrowserWindows;
let boxes: MessageBoxes;

beforeAll(async () => {
  // Taken away before the browser starts, since a process gets its environment at its start.
  vi.stubEnv("DISPLAY", undefined);
  vi.stubEnv("WAYLAND_DISPLAY", undefined);
  folder = mkdtempSync(join(tmpdir(), "kestrune-boxes-"));
  server = new OriginServer({ schemes: new Schemes(), pageFolder: folder });
  await server.listen();
  browser = await BrowserProcess.start({ userDataFolder: folder, origin: server, isPackaged: false });
  const helper = await HelperExtension.install(browser);
  const requests = new Requests();
  windows = await BrowserWindows.open({ process: browser, helper, server, requests, logger: console });
  boxes = new MessageBoxes(new QuestionWindows(windows, requests));
}, START_TIMEOUT_MS);

afterAll(async () => {
  // `afterAll` runs even when the start failed halfway, with some of these still unset. The folder
  // goes last because the browser keeps its user data in it.
  await browser?.close();
  await server?.close();
  rmSync(folder, { recursive: true, force: true });
  vi.unstubAllEnvs();
});

/** Shows a box and gives its window once the user could see it. */
async function open(options: MessageBoxOptions) {
  // The spy lets the real `create` run and notes its result, as `show` doesn't give the window
  // away.
  const create = vi.spyOn(windows, "create");
  // Not awaited, as the answer comes only after a key or a close. The next line relies on `show`
  // calling `create` before its first pause; otherwise there would be no result to read yet.
  const answer = boxes.show(options);
  const window = await create.mock.results[0]!.value;
  create.mockRestore();
  // Shorter than a test's 20 seconds, so a box that stays hidden fails here with its own message.
  await vi.waitFor(() => expect(window.isVisible()).toBe(true), 15_000);
  // A key event made by a script sets off no default action, so Enter on a focused button has to
  // click it too. The page's own script leaves Enter alone in that case, and the button is clicked
  // once.
  const press = (key: string) =>
    window.page
      .run(`(() => {
        const element = document.activeElement;
        element.dispatchEvent(new KeyboardEvent("keydown", { key: "${key}", bubbles: true }));
        if ("${key}" === "Enter" && element.matches("button")) element.click();
      })()`)
      // The last key closes the box before the page can answer.
      .catch(() => {});
  return { answer, window, press };
}

const CHOICE: MessageBoxOptions = { message: "Delete it?", buttons: ["Delete", "Keep", "Cancel"] };

describe("A message box", () => {
  it("shows its texts as they are", async () => {
    const { window, press, answer } = await open({
      title: "<b>Title</b>",
      message: 'Tom & "Jerry" </h1><img src=x>',
      detail: "&lt;one&gt;\ntwo",
      buttons: ["<i>OK</i>"],
    });
    // Had the markup in the texts been taken as such, the page would hold elements of these kinds.
    expect(await window.page.run("[document.title, document.querySelectorAll('img, i, b').length]")).toEqual([
      "<b>Title</b>",
      0,
    ]);
    expect(await window.page.run("document.querySelector('main').innerText")).toContain(
      'Tom & "Jerry" </h1><img src=x>',
    );
    // Text that looks escaped already has to be escaped again, or "&lt;" would show as "<".
    expect(await window.page.run("document.querySelector('#detail').textContent")).toBe("&lt;one&gt;\ntwo");
    await press("Enter");
    expect(await answer).toBe(0);
  });

  // Each row's options go over CHOICE. ArrowRight moves from button 1 to 2, where Enter presses
  // it; without `cancelId` Escape finds "Cancel" at 2; the last row leaves just "OK", so nothing
  // cancels and the answer is -1.
  it.each<[string, Partial<MessageBoxOptions>, string[], number]>([
    ["Enter gives the default button", { defaultId: 1 }, ["Enter"], 1],
    ["Enter gives the button that the keys chose", { defaultId: 1 }, ["ArrowRight", "Enter"], 2],
    ["Escape gives cancelId", { cancelId: 1 }, ["Escape"], 1],
    ["Escape gives the Cancel button without one", {}, ["Escape"], 2],
    ["Escape gives none where nothing cancels", { buttons: ["OK"] }, ["Escape"], -1],
  ])("%s", async (_, options, keys, expected) => {
    const { press, answer } = await open({ ...CHOICE, ...options });
    for (const key of keys) await press(key);
    expect(await answer).toBe(expected);
  });

  it("takes its closing for a dismissal and is never among the application's windows", async () => {
    const { window, answer } = await open(CHOICE);
    expect(windows.all()).toEqual([]);
    const onClosed = vi.fn();
    windows.on("closed", onClosed);
    window.close();
    // The closed window gives no button, so the dismissal stands for "Cancel" at index 2.
    expect(await answer).toBe(2);
    expect(onClosed).not.toHaveBeenCalled();
  });
});
