import { ProjectIpcChannel } from "../../../../../shared/channels/projects.ts";
import { DOCUMENT_HAS_CHANGED, revisionOf } from "../../../../../shared/projects/document-revision.ts";
import { isInstruction } from "../../../../../shared/projects/is-instruction.ts";
import type {
  OfDocument,
  ReplaceDocumentContentRequest,
} from "../../../../../shared/projects/project-documents.ts";
import { ask } from "../../bridge/ask.ts";
import { Store } from "../../bridge/store.ts";
import { notify } from "../../notifications/notify.ts";
import { toDraftKey } from "./draft-key.ts";
import { dropDraft, type KeptDraft, keepDraft, openDrafts, readDraft } from "./kept-drafts.ts";
import {
  caretAt,
  createLine,
  isSameSelection,
  type Line,
  type Position,
  type Selection,
  type Writing,
} from "./text/lines.ts";
import { areSame, mergeParagraphs } from "./text/merge-paragraphs.ts";
import {
  isInstructionAt,
  type Paragraph,
  toggleInstruction,
  toLines,
  toParagraphs,
} from "./text/paragraphs.ts";
import { UndoHistory } from "./text/undo-history.ts";

export interface DocumentState {
  readonly isLoaded: boolean;
  /** Why it could not be read, or what was written last could not be saved yet. */
  readonly problem?: unknown;
}

/** After the last key. */
const SAVED_AFTER_MS = 300;
/** While somebody writes without a pause. */
const LATEST_SAVE_MS = 1_000;
const TRY_AGAIN_MS = 3_000;

/** A document that somebody writes in: reads it, saves it and takes in what is written in it elsewhere. */
export class DocumentSession {
  readonly document: OfDocument;
  readonly writing = new Store<Writing>({ lines: [createLine("")], selection: caretAt(0, 0) });
  readonly state = new Store<DocumentState>({ isLoaded: false });
  /** What is selected now: the one in `writing` is from the last change of the text. */
  selection: Selection = this.writing.value.selection;
  /** While a word is being composed, its line belongs to the browser. */
  isComposing = false;
  readonly #draftKey: string;
  readonly #history = new UndoHistory();
  /** As the vault has it. */
  #stored: readonly Paragraph[] = [];
  /** What the vault takes as soon as nobody else writes there, be it after the window was closed. */
  #sent: readonly Paragraph[] | undefined;
  #turn: Promise<void> = Promise.resolve();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #unsavedSince: number | undefined;
  #isBehind = false;
  #lastSave = 0;
  #news: ReturnType<typeof setTimeout> | undefined;
  #viewers = 0;
  #isGone = false;

  constructor(document: OfDocument) {
    this.document = document;
    this.#draftKey = toDraftKey(document);
  }

  /** The project's assistant follows what is marked in its first document. */
  get hasInstructions(): boolean {
    return this.document.viewId === undefined;
  }

  /** Whether the paragraph with the caret is one. Undefined where nothing is written. */
  get isInstruction(): boolean | undefined {
    return isInstructionAt(this.#present());
  }

  get isSaved(): boolean {
    return this.#unsavedSince === undefined;
  }

  /** Answers how to close it again. What was written is saved then, too. */
  readonly open = (): (() => void) => {
    this.#viewers += 1;
    void this.refresh();
    // The window may be gone before the vault has what was written last.
    const leave = () => {
      void this.save();
      if (this.#unsavedSince !== undefined) void this.#keepDraft();
    };
    addEventListener("pagehide", leave);
    return () => {
      removeEventListener("pagehide", leave);
      this.#viewers -= 1;
      void this.save();
    };
  };

  /** The document was deleted: nothing of it is saved or kept any more. */
  forget(): void {
    this.#isGone = true;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#unsavedSince = undefined;
  }

  /** Steps of the same name are undone together when they follow each other quickly. */
  edit(next: Writing | undefined, step?: string): void {
    if (!next) return;
    const { lines, selection } = this.writing.value;
    if (!isSameSelection(selection, this.selection)) this.#history.endStep();
    if (next.lines !== lines) this.#history.record(this.#present(), step);
    this.#write(next);
  }

  /** For the paragraph with the caret. */
  toggleInstruction(): void {
    this.edit(toggleInstruction(this.#present()));
  }

  undo(): void {
    this.#write(this.#history.undo(this.#present()));
  }

  redo(): void {
    this.#write(this.#history.redo(this.#present()));
  }

  /** Some document was changed. Most often it was this one, by us: then there is no hurry. */
  readonly hearOfChange = (): void => {
    const isOwn = Date.now() - this.#lastSave < LATEST_SAVE_MS;
    clearTimeout(this.#news);
    this.#news = setTimeout(() => void this.refresh(), isOwn ? LATEST_SAVE_MS : 0);
  };

  /** Reads what has been changed elsewhere. */
  readonly refresh = (): Promise<void> =>
    this.#inTurn(async () => {
      try {
        await this.#read();
        if (!this.state.value.isLoaded) await this.#takeUpDraft();
        this.#tell(this.#unsavedSince === undefined ? undefined : this.state.value.problem);
      } catch (problem) {
        this.#tell(problem);
      }
    });

  async save(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#unsavedSince === undefined) return;
    if (this.#isBehind) void this.#keepDraft();
    await this.#inTurn(async () => {
      const late = setTimeout(() => void this.#keepDraft(), LATEST_SAVE_MS);
      try {
        const stored = await this.#store();
        if (this.writing.value.lines === stored) await this.#settle();
      } catch (problem) {
        this.#tell(problem);
        await this.#keepDraft();
        if (this.#viewers > 0 && !this.#isGone)
          this.#timer ??= setTimeout(() => void this.save(), TRY_AGAIN_MS);
      } finally {
        clearTimeout(late);
      }
    });
  }

  #present(): Writing {
    return { lines: this.writing.value.lines, selection: this.selection };
  }

  #write(next: Writing | undefined): void {
    if (!next) return;
    const isEdited = next.lines !== this.writing.value.lines;
    this.#show(next);
    if (isEdited) this.#saveSoon();
  }

  #show(writing: Writing): void {
    this.selection = writing.selection;
    this.writing.set(writing);
  }

  #saveSoon(): void {
    if (this.#isGone) return;
    if (this.isSaved) void openDrafts().catch(() => undefined);
    this.#unsavedSince ??= Date.now();
    clearTimeout(this.#timer);
    const rest = this.#unsavedSince + LATEST_SAVE_MS - Date.now();
    this.#timer = setTimeout(() => void this.save(), Math.max(0, Math.min(SAVED_AFTER_MS, rest)));
  }

  /** Answers what the vault has now. More may have been written meanwhile. */
  async #store(): Promise<readonly Line[]> {
    const { lines } = this.writing.value;
    const rows = toParagraphs(lines, this.#stored);
    if (areSame(rows, this.#stored)) return lines;
    const stored = new Set(this.#stored);
    const request: ReplaceDocumentContentRequest = {
      ...this.document,
      rows: rows.map((row) =>
        stored.has(row)
          ? { sourceUid: row.sourceUid }
          : { ...row, ...(this.hasInstructions && { isInstruction: row.isInstruction === true }) },
      ),
      basis: revisionOf(this.#stored),
    };
    try {
      this.#sent = rows;
      await ask(ProjectIpcChannel.REPLACE_DOCUMENT_CONTENT, request).finally(() => {
        this.#sent = undefined;
      });
      this.#stored = rows;
      this.#lastSave = Date.now();
      return lines;
    } catch (error) {
      if (!(error instanceof Error) || error.message !== DOCUMENT_HAS_CHANGED) throw error;
      await this.#read();
      return this.#store();
    }
  }

  async #read(): Promise<void> {
    const answer = await ask(ProjectIpcChannel.LIST_DOCUMENT_BLOCKS, this.document);
    while (this.isComposing) await new Promise((resolve) => setTimeout(resolve, SAVED_AFTER_MS));
    const stored = answer.blocks.map(({ sourceUid, content, markdown, metadata }): Paragraph => {
      const paragraph = { sourceUid, content, markdown };
      const isMarked = this.hasInstructions && isInstruction(metadata);
      return isMarked ? { ...paragraph, isInstruction: true } : paragraph;
    });
    if (areSame(stored, this.#stored)) return;
    const base = this.#stored;
    this.#stored = stored;
    this.#history.revise((writing) => this.#merge(writing, base).writing);
    // What others have written may be cut into paragraphs in another way, which is no change of ours.
    const isUntouched = this.#unsavedSince === undefined;
    const { writing, isContested } = this.#merge(this.#present(), base, isUntouched);
    this.#show(writing);
    if (isContested) {
      notify("info", "A paragraph was changed here and elsewhere. Both texts are in the document now.");
    }
  }

  #merge({ lines, selection }: Writing, base: readonly Paragraph[], isUntouched = false) {
    const here = isUntouched ? base : toParagraphs(lines, base);
    const merged = mergeParagraphs(base, here, this.#stored);
    const next = toLines(merged.paragraphs, lines);
    const moved = (position: Position) => movePosition(position, lines, next);
    const writing = {
      lines: next,
      selection: { anchor: moved(selection.anchor), focus: moved(selection.focus) },
    };
    return { writing, isContested: merged.isContested };
  }

  async #takeUpDraft(): Promise<void> {
    const draft = await readDraft(this.#draftKey).catch(() => undefined);
    if (!draft) return;
    const { base, sent, written } = draft;
    const known = sent && areSame(sent, this.#stored) ? sent : base;
    const { paragraphs } = mergeParagraphs(known, written, this.#stored);
    this.#isBehind = true;
    this.#write({ lines: toLines(paragraphs), selection: caretAt(0, 0) });
  }

  async #keepDraft(): Promise<void> {
    if (this.#isGone) return;
    this.#isBehind = true;
    const written = toParagraphs(this.writing.value.lines, this.#stored);
    const draft: KeptDraft = { base: this.#stored, sent: this.#sent, written };
    await keepDraft(this.#draftKey, draft).catch(() => undefined);
  }

  async #settle(): Promise<void> {
    this.#unsavedSince = undefined;
    this.#tell(undefined);
    if (!this.#isBehind) return;
    this.#isBehind = false;
    await dropDraft(this.#draftKey).catch(() => undefined);
  }

  #tell(problem: unknown): void {
    const isLoaded = this.state.value.isLoaded || problem === undefined;
    this.state.set({ isLoaded, ...(problem !== undefined && { problem }) });
  }

  /** Reading and saving wait for each other, or an older text would come after a newer one. */
  #inTurn(work: () => Promise<void>): Promise<void> {
    this.#turn = this.#turn.then(work, work);
    return this.#turn;
  }
}

function movePosition({ line, column }: Position, before: readonly Line[], after: readonly Line[]): Position {
  const key = before[line]?.key;
  const same = after.findIndex((each) => each.key === key);
  const next = same < 0 ? Math.min(line, after.length - 1) : same;
  return { line: next, column: Math.min(column, after[next]!.text.length) };
}
