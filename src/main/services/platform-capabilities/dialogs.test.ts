/*
 * Tests both dialogs against a fake shell whose message box answers with a button index. Before
 * each test the shell is provided and the platform set to macOS; afterwards both are undone. The
 * cases cover the texts passed to the box and how answers, failures and other systems are turned
 * into results.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { DialogPresets } from "./dialog-presets.ts";
import { showDestructiveActionDialog } from "./show-destructive-action-dialog.ts";
import { showSystemPermissionDialog } from "./show-system-permission-dialog.ts";

/**
 * Compared by identity below, to show that the focused window becomes the parent when the caller
 * passes none.
 */
const focused = { id: 1 };
const messageBox = vi.fn();
const openExternal = vi.fn();
const openFullDiskAccessSettings = vi.fn();

beforeEach(() => {
  providePlatformShell({
    dialogs: { messageBox },
    windows: { focused: () => focused },
    openers: { openExternal },
    system: { openFullDiskAccessSettings },
  } as unknown as Shell);
  // Permission dialogs are shown only on macOS, so without this the tests would depend on the
  // machine they run on.
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
});

afterEach(() => {
  providePlatformShell(undefined);
  // The mocks are shared by all tests, so their recorded calls and prepared answers must not reach
  // the next one. The real platform comes back here too.
  vi.restoreAllMocks();
  vi.resetAllMocks();
});

describe("showSystemPermissionDialog", () => {
  it("explains the permission and opens its settings when the user agrees", async () => {
    // 0 is the index of the first button, "Open Settings".
    messageBox.mockResolvedValue(0);
    const request = { permissionType: "full-disk-access", featureName: "Mail Import" } as const;
    expect(await showSystemPermissionDialog(request)).toMatchObject({ action: "open-settings" });
    const [options, parent] = messageBox.mock.calls[0]!;
    expect(options).toMatchObject({
      title: "Full Disk Access Required",
      message: "Mail Import requires Full Disk Access permission.",
      detail: expect.stringMatching(/^To enable this feature:\n\n1\. Click "Open Settings" below\n2\. /),
      buttons: ["Open Settings", "Cancel"],
      defaultId: 0,
      cancelId: 1,
    });
    expect(parent).toBe(focused);
    expect(openFullDiskAccessSettings).toHaveBeenCalledOnce();
  });

  it("takes a closed box, a failure and every other system for a refusal", async () => {
    const ask = async () => (await showSystemPermissionDialog(DialogPresets.cameraForCalls())).action;
    // 1 is the cancelId, which a closed box returns just like a press of Cancel.
    messageBox.mockResolvedValue(1);
    expect(await ask()).toBe("cancel");
    expect(openExternal).not.toHaveBeenCalled();

    messageBox.mockResolvedValue(0);
    // The user agrees this time, but the settings fail to open. The error is caught and the result
    // is still "cancel".
    openExternal.mockRejectedValue(new Error("No program opens this"));
    expect(await ask()).toBe("cancel");

    // Forgets the earlier calls, so that the last check covers Linux alone. The prepared answer 0
    // stays, so "cancel" can't come from the box.
    messageBox.mockClear();
    vi.spyOn(process, "platform", "get").mockReturnValue("linux");
    expect(await ask()).toBe("cancel");
    expect(messageBox).not.toHaveBeenCalled();
  });
});

describe("showDestructiveActionDialog", () => {
  it("agrees only when the confirming button was pressed", async () => {
    const request = DialogPresets.clearDataConfirmation(["Vaults", "Secrets"]);
    // One answer for each pass of the loop below: confirm, cancel, then a box that can't be shown.
    messageBox
      .mockResolvedValueOnce(0)
      .mockResolvedValueOnce(1)
      .mockRejectedValueOnce(new Error("No window"));
    const answers = [];
    // Awaited in turn, so that the results line up with the prepared answers.
    for (let time = 0; time < 3; time += 1) answers.push(await showDestructiveActionDialog(request));
    expect(answers.map(({ confirmed }) => confirmed)).toEqual([true, false, false]);
    expect(messageBox.mock.calls[0]![0]).toMatchObject({
      type: "error",
      detail: "• Vaults\n• Secrets\n\nThis action cannot be undone. The app will close after deletion.",
      buttons: ["Delete Data", "Cancel"],
      defaultId: 1,
      cancelId: 1,
    });
  });
});
