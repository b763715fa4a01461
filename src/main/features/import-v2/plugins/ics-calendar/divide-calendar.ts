const MARK = /^(BEGIN|END):([\w-]+)$/gm;

/** The pieces of a calendar file's text. */
export interface DividedCalendar {
  /** The lines of the last calendar itself. */
  readonly properties: string;
  /** Events, time zones and the like, of all calendars in the file. */
  readonly components: readonly string[];
  /** Components that never end. */
  readonly unfinished: readonly string[];
  /** Nothing says that this is all. */
  readonly isCutOff: boolean;
}

export function divideCalendar(text: string): DividedCalendar {
  const components: string[] = [];
  const unfinished: string[] = [];
  let properties: string[] = [];
  let open: { readonly name: string; readonly start: number } | undefined;
  let end = 0;
  let isCutOff = true;
  const leaveOpen = (index: number) => {
    if (open) unfinished.push(text.slice(open.start, index));
    else properties.push(text.slice(end, index).trim());
    open = undefined;
  };
  for (const { 0: line, 1: kind, 2: name = "", index } of text.matchAll(MARK)) {
    const isCalendar = name === "VCALENDAR";
    // Others lie within the open one.
    if (open && !isCalendar && open.name !== name) continue;
    if (kind === "END" && open?.name === name) {
      components.push(text.slice(open.start, index + line.length));
      open = undefined;
    } else {
      leaveOpen(index);
      if (kind === "BEGIN" && isCalendar) properties = [];
      else if (kind === "BEGIN") open = { name, start: index };
    }
    end = index + line.length;
    isCutOff = !(kind === "END" && isCalendar);
  }
  if (open) leaveOpen(text.length);
  return { properties: properties.filter(Boolean).join("\n"), components, unfinished, isCutOff };
}
