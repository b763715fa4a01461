import type { ParsePoint, ParsePosition } from "./parse-position.ts";

/** Knows the place in a text that is read piece by piece. */
export class StreamingPositionTracker {
  #line = 1;
  #column = 1;
  #offset = 0;

  current(): ParsePoint {
    return this.point();
  }

  point(): ParsePoint {
    return { line: this.#line, column: this.#column, offset: this.#offset };
  }

  advance(count: number): void {
    this.#column += count;
    this.#offset += count;
  }

  advanceWithText(text: string): void {
    for (const character of text) {
      this.#offset += 1;
      if (character === "\n") this.newline();
      else if (character !== "\r") this.#column += 1;
    }
  }

  newline(): void {
    this.#line += 1;
    this.#column = 1;
  }

  range(start: ParsePoint, end: ParsePoint): ParsePosition {
    return { start, end };
  }

  offsetToPoint(_offset: number): ParsePoint {
    throw new Error("offsetToPoint not supported in streaming mode");
  }

  pointToOffset({ offset = 0 }: Partial<ParsePoint>): number {
    return offset;
  }

  setPosition(line: number, column: number, offset = this.#offset): void {
    this.#line = line;
    this.#column = column;
    this.#offset = offset;
  }

  reset(): void {
    this.setPosition(1, 1, 0);
  }
}
