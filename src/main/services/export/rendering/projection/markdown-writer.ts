import type { ProjectionNote } from "../../pipeline/markdown-projection-summary.ts";
import type { TextOutput } from "../text-file.ts";

const FENCE = /^\s*(`{3,}|~{3,})/;

/** Writes Markdown in which never more than one empty line separates two texts. */
export class MarkdownWriter {
  readonly notes: ProjectionNote[] = [];
  readonly #output: TextOutput;
  #hasGap = true;
  #lastMargin = "";

  constructor(output: TextOutput) {
    this.#output = output;
  }

  note(code: string, message: string, blockId: number): void {
    this.notes.push({ code, message, blockId });
  }

  /** `margin` comes before each line, `firstMargin` before the first one. */
  write(text: string, margin = "", firstMargin = margin): void {
    if (text.includes("\n")) {
      const [first = "", ...others] = withoutEmptyRuns(text.trimEnd().split("\n"));
      this.#output.write(`${firstMargin}${first}\n`);
      for (const line of others) this.#output.write(`${line === "" ? margin.trimEnd() : margin + line}\n`);
    } else this.#output.write(`${firstMargin}${text}\n`);
    this.#lastMargin = margin;
    this.#hasGap = false;
  }

  /** An empty line, which stays within a quotation when `margin` does. */
  gap(margin = ""): void {
    if (this.#hasGap) return;
    const isWithin = this.#lastMargin.startsWith(margin);
    this.#output.write(`${isWithin ? margin.trimEnd() : ""}\n`);
    this.#hasGap = true;
  }
}

// Code means what it says, empty lines too.
function withoutEmptyRuns(lines: readonly string[]): string[] {
  const kept: string[] = [];
  let fence: string | undefined;
  for (const written of lines) {
    const line = written.endsWith("\r") ? written.slice(0, -1) : written;
    if (fence === undefined && line.trim() === "") {
      if (kept.at(-1) !== "" && kept.length > 0) kept.push("");
      continue;
    }
    kept.push(line);
    const mark = FENCE.exec(line)?.[1];
    if (fence === undefined) fence = mark;
    else if (mark?.startsWith(fence) && line.trim() === mark) fence = undefined;
  }
  return kept;
}
