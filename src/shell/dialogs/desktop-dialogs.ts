/*
 * Answers an application's calls for file dialogs and message boxes. `open` and `save` turn their
 * options into one FileQuestion for `#ask`, which tries a scripted answer first, then the system's
 * dialog program, then the function for systems without one. An empty list of paths means
 * cancelled along the whole way. `messageBox` tries the scripted answers before it shows a box.
 */
import type {
  MessageBoxOptions,
  OpenDialogOptions,
  SaveDialogOptions,
  ShellDialogs,
} from "../api/dialogs.ts";
import type { ShellWindow } from "../api/window.ts";
import type { FileQuestion } from "./file-question.ts";
import { buttonsOf } from "./message-box-page.ts";
import type { MessageBoxes } from "./message-boxes.ts";
import { scriptedAnswer } from "./scripted-answers.ts";
import { findFileDialog, showFileDialog } from "./system-file-dialog.ts";

/** The chosen paths; none when the user cancelled. */
type AskForFiles = (question: FileQuestion) => Promise<string[]>;

export class DesktopDialogs implements ShellDialogs {
  readonly #messageBoxes: MessageBoxes;
  readonly #askWithoutProgram: AskForFiles;
  readonly #answersFile: string | undefined;

  /** The file holds a test's answers in place of the user's. */
  constructor(messageBoxes: MessageBoxes, askWithoutProgram: AskForFiles, answersFile?: string) {
    this.#messageBoxes = messageBoxes;
    this.#askWithoutProgram = askWithoutProgram;
    this.#answersFile = answersFile;
  }

  async open(options: OpenDialogOptions): Promise<{ canceled: boolean; filePaths: string[] }> {
    const properties = new Set(options.properties);
    // A question has one kind, so a call that allows both files and folders is asked as one for
    // files.
    const picksFolders = properties.has("openDirectory") && !properties.has("openFile");
    // The options are spread first so that the fields after them win.
    const filePaths = await this.#ask({
      ...options,
      kind: picksFolders ? "folder" : "file",
      title: options.title || (picksFolders ? "Select Folder" : "Open File"),
      filters: options.filters ?? [],
      allowsMany: properties.has("multiSelections"),
      showsHidden: properties.has("showHiddenFiles"),
    });
    return { canceled: filePaths.length === 0, filePaths };
  }

  async save(options: SaveDialogOptions): Promise<{ canceled: boolean; filePath?: string }> {
    const [filePath] = await this.#ask({
      ...options,
      kind: "save",
      title: options.title || "Save File",
      filters: options.filters ?? [],
      allowsMany: false,
      showsHidden: false,
    });
    return filePath === undefined ? { canceled: true } : { canceled: false, filePath };
  }

  async messageBox(options: MessageBoxOptions, parent?: ShellWindow): Promise<number> {
    const label = scriptedAnswer(this.#answersFile, options.title, options.message);
    if (label === undefined) return this.#messageBoxes.show(options, parent);
    // With the buttons "Delete" and "Keep" the answer "Keep" gives 1. An unknown label throws,
    // because its -1 would look like a box dismissed without a cancel button.
    const index = buttonsOf(options).indexOf(String(label));
    if (index < 0) throw new Error(`The message box "${options.message}" has no button "${label}".`);
    return index;
  }

  async #ask(question: FileQuestion): Promise<string[]> {
    const paths = scriptedAnswer(this.#answersFile, question.title, question.message);
    // An answer may be one path or a list: "/vault" becomes ["/vault"], and an empty list stays
    // empty and so cancels.
    if (paths !== undefined) return [paths].flat();
    const dialog = findFileDialog();
    return dialog ? showFileDialog(dialog(question)) : this.#askWithoutProgram(question);
  }
}
