/*
 * Builds the warning about a font without known letters; one text counts as left out only without
 * other text.
 */
import type { PluginWarning } from "../../framework/plugin-context.ts";

export const UNREADABLE_FONT = "PDF_FONT_UNREADABLE";

export function warnOfUnreadableFont(fileName: string, hasOtherText: boolean): PluginWarning {
  return {
    code: UNREADABLE_FONT,
    message: `Part of “${fileName}” can’t be read: its font doesn’t say which letters it shows.`,
    ...(!hasOtherText && { leftOut: { texts: 1 } }),
  };
}
