import type { PluginWarning } from "../../framework/plugin-context.ts";

export function warnOfUnreadableFont(fileName: string, hasOtherText: boolean): PluginWarning {
  return {
    code: "PDF_FONT_UNREADABLE",
    message: `Part of “${fileName}” can’t be read: its font doesn’t say which letters it shows.`,
    ...(!hasOtherText && { leftOutFiles: 1 }),
  };
}
