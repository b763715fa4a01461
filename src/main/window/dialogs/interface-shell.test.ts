/*
 * Exercises the dialogs through InterfaceShell against a fake desktop. Native boxes are scripted
 * by queuing answers on its mocks, while page dialogs are checked through the windows it records
 * and the messages sent to them. One desktop serves the whole suite, so the windows are cleared
 * after each test.
 */
import { setImmediate } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { FakeDesktop } from "../testing/fake-desktop.ts";
import { InterfaceShell } from "./interface-shell.ts";

describe("InterfaceShell", () => {
  const dialogs = new InterfaceShell();
  let desktop: FakeDesktop;
  beforeAll(() => {
    desktop = new FakeDesktop();
  });
  afterEach(() => {
    // splice empties the shared list while its windows are destroyed, so the next test counts and
    // finds only its own.
    for (const window of desktop.windows.splice(0)) window.destroy();
  });
  afterAll(() => desktop.shutdown());

  // A progress dialog's promise stays pending while it is open, so it can't be awaited to get the
  // window. One turn of the event loop lets the opening steps finish first.
  const lastDialog = async () => {
    await setImmediate();
    return desktop.windows.at(-1)!;
  };
  // Pages are loaded as percent-encoded data addresses and must be decoded before their text can
  // be searched.
  const pageOf = (address: string | undefined) => decodeURIComponent(address ?? "");

  it("confirms only when the confirming button was pressed", async () => {
    const answers = [];
    for (const pressed of [0, 1]) {
      desktop.messageBox.mockResolvedValueOnce(pressed);
      answers.push(await dialogs.showConfirmDialog({ message: "Delete it?" }));
    }
    desktop.messageBox.mockRejectedValueOnce(new Error("No display"));
    answers.push(await dialogs.showConfirmDialog({ message: "Delete it?" }));
    expect(answers).toEqual([true, false, false]);
    // No call set defaultConfirm, so Enter and dismissal both point at button 1, Cancel.
    expect(desktop.messageBox.mock.lastCall?.[0]).toMatchObject({ defaultId: 1, cancelId: 1 });
  });

  it("reports a save dialog that can't be shown", async () => {
    desktop.saveDialog.mockRejectedValueOnce(new TypeError("No display"));
    // The error's name is part of the message because the dialog wraps the failure by its string
    // form.
    await expect(dialogs.showSaveDialog({})).rejects.toThrow("TypeError: No display");
  });

  it("shows texts in its pages as they are", async () => {
    const text = `<script>"&'`;
    await dialogs.showPromptDialog({ title: text, message: text, defaultValue: text, submitLabel: text });
    await dialogs.showCustomDialog({ title: text, message: text, buttons: [{ id: text, label: text }] });
    const pages = desktop.windows.map(({ page }) => pageOf(page.loaded[0]));
    expect(pages).toHaveLength(2);
    for (const page of pages) expect(page).not.toContain("<script>");
  });

  it("follows the progress that any window reports until the work is complete", async () => {
    const onCancel = vi.fn();
    const done = dialogs.showProgressDialog({ message: "Exporting", onCancel });
    const window = await lastDialog();
    // This work isn't cancelable, so the request must leave the window open and onCancel uncalled.
    desktop.requests.send("CANCEL_PROGRESS");
    // The progress goes in as the text "40" and must reach the page as the number 40.
    desktop.requests.send("UPDATE_PROGRESS", { progress: "40", status: "<i>4 of 10" });
    expect(window.page.sent).toEqual([
      { channel: "UPDATE_PROGRESS", payload: { progress: 40, status: "<i>4 of 10" } },
    ]);
    desktop.requests.send("COMPLETE_PROGRESS");
    await done;
    // The listeners went with the window, so this late report must not add a second message.
    desktop.requests.send("UPDATE_PROGRESS", { progress: 50 });
    expect(window.page.sent).toHaveLength(1);
    expect(onCancel).not.toHaveBeenCalled();
  });

  it.each([
    ["its button", () => desktop.requests.send("CANCEL_PROGRESS")],
    ["closing it", () => desktop.windows.at(-1)!.close()],
  ])("cancels cancellable work by %s", async (_how, cancel) => {
    const onCancel = vi.fn();
    const cancelled = dialogs.showProgressDialog({ message: "Exporting", cancelable: true, onCancel });
    // The cancel request is heard only once the window is open and the listeners are registered.
    await lastDialog();
    cancel();
    await expect(cancelled).rejects.toThrow("Operation cancelled");
    expect(onCancel).toHaveBeenCalledOnce();
  });
});
