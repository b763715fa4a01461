import {
  PROGRAM_SHOWN_IN_FOLDER,
  SHOWN_IN_FOLDER,
  ShellIpcChannel,
} from "../../../../../shared/channels/shell.ts";
import type { ShellTarget } from "../../../../main/services/shell/shell-target.ts";
import { ask } from "../../bridge/ask.ts";
import { notify } from "../../notifications/notify.ts";

const REASONS: Readonly<Record<string, string>> = {
  [SHOWN_IN_FOLDER]: "Kestrune doesn’t open what an assistant may have written as a program.",
  [PROGRAM_SHOWN_IN_FOLDER]: "Kestrune doesn’t open programs.",
};

/** Has the system open a file in its program, and says so where it was only shown in its folder. */
export async function openFile(target: ShellTarget): Promise<void> {
  const { method = "" } = await ask(ShellIpcChannel.OPEN_FILE, { target });
  const reason = REASONS[method];
  if (reason) notify("info", `Here is its folder. ${reason}`, { duration: 8_000 });
}
