import type { PowerNotices } from "../api/shell.ts";

export type PowerNotice = {
  [Name in keyof PowerNotices]: readonly [name: Name, notice: PowerNotices[Name]];
}[keyof PowerNotices];

/** A program of the system that prints a line whenever something about the machine's power changes. */
export interface PowerSource {
  readonly command: string;
  readonly args: readonly string[];
  /** Makes a reader that is given the lines in their order, and says what a line announces. */
  createReader(): (line: string) => PowerNotice | undefined;
}

/** For programs that tell the current supply at their start and then more often than it changes. */
export function createSupplyReader(): (isOnMains: boolean) => PowerNotice | undefined {
  let known: boolean | undefined;
  return (isOnMains) => {
    const hasChanged = known !== undefined && known !== isOnMains;
    known = isOnMains;
    if (!hasChanged) return undefined;
    return isOnMains ? ["mains", undefined] : ["battery", undefined];
  };
}
