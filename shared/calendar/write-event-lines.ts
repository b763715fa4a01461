import type { Root } from "hast";
import { writeText } from "../reading/write-text.ts";
import type { EventLine } from "./list-event-lines.ts";
import { readDescription } from "./read-description.ts";

/** The same as text, for whoever gets no drawing of it. An address has a line of its own, so that all can link it. */
export function writeEventLines(lines: readonly EventLine[], parse: (html: string) => Root): string[] {
  return lines.flatMap(({ name, text, address, description }, index) => {
    const isApart = text === "" || lines[index - 1]?.description;
    return [
      ...(isApart ? [""] : []),
      ...(text ? [name ? `${name}: ${text}` : text] : []),
      ...(address && address !== text ? [address] : []),
      ...(description ? writeText(readDescription(description, parse)).trim().split(/\r?\n/) : []),
    ];
  });
}
