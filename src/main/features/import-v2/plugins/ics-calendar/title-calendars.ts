import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { type TitledFile, titleFiles } from "../../shared/source-files/title-files.ts";
import { normalizeIcsText } from "./ics-text.ts";

interface Calendar {
  readonly calendarUid: string;
  /** The name of its file, perhaps as the archive has it. */
  readonly fileName: string;
  readonly path: string;
  readonly calendarComponent: PlainRecord | undefined;
}

interface KnownCalendar extends TitledFile {
  readonly uid: string;
}

export const calendarNameOf = (fileName: string): string => fileName.replace(/\.ics$/i, "") || "calendar";

/** Calendars are called like their files. Of those with the same name, each has its own behind it: "basic (Work)". */
export function titleCalendars<Chosen extends Calendar>(
  calendars: readonly Chosen[],
  context: PluginContext,
): (Chosen & { readonly title: string })[] {
  const isCopy = context.earlierSource?.isCopy;
  const known = listKnown(context);
  const files = calendars.map(({ calendarUid, fileName, path, calendarComponent }) => {
    const earlier = known.find(({ uid }) => uid === calendarUid);
    const ownName = normalizeIcsText(calendarComponent?.["WR-CALNAME"]).trim();
    return { fileName, path: (isCopy && earlier?.path) || path, earlier, ownName };
  });
  const titles = titleFiles(files, known, calendarNameOf);
  return calendars.map((calendar, index) => ({ ...calendar, title: titles[index]! }));
}

function listKnown({ knownBlocks, earlierSource }: PluginContext): readonly KnownCalendar[] {
  const noted = new Map(earlierSource?.files.map((file) => [file.name, file]));
  return (knownBlocks?.rootsFrom("") ?? []).flatMap(({ uid, metadata }) => {
    const title = metadata.entity?.properties?.calendar_name;
    const [name = ""] = [metadata.sourceFile ?? []].flat();
    return typeof title === "string" ? [{ uid, name, path: noted.get(name)?.path, title }] : [];
  });
}
