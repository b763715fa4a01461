/** Markdown as it is written, piece by piece. */
export class MarkdownOutput {
  readonly #pieces: string[] = [];
  #isAtLineStart: boolean;
  #endsWithSpace = true;
  #hasBlocks = false;

  constructor(isAtLineStart = true) {
    this.#isAtLineStart = isAtLineStart;
  }

  /** For what is written apart and then goes on from here. */
  fork(): MarkdownOutput {
    const fork = new MarkdownOutput(this.#isAtLineStart);
    fork.#endsWithSpace = this.#endsWithSpace;
    return fork;
  }

  add(markdown: string): void {
    if (markdown === "") return;
    this.#pieces.push(markdown);
    this.#isAtLineStart = markdown.endsWith("\n");
    this.#endsWithSpace = /\s$/.test(markdown);
  }

  /** Mail programs write one into each empty line, which would not be seen without it. */
  addHardSpace(): void {
    if (this.#isAtLineStart || !this.#endsWithSpace) this.add(" ");
  }

  /** For lists, headings and the like, around which no marks can stand. */
  addBlock(markdown: string): void {
    this.add(markdown);
    this.#hasBlocks = true;
  }

  /** As a page shows it: a space behind a space, or at the start of a line, is none. */
  addText(text: string): void {
    this.add(this.#endsWithSpace ? text.replace(/^ /, "") : text);
  }

  startLine(): void {
    if (!this.#isAtLineStart) this.add("\n");
  }

  get hasBlocks(): boolean {
    return this.#hasBlocks;
  }

  toString(): string {
    return this.#pieces.join("");
  }
}
