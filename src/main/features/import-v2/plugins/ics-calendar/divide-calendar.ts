const MARK = /^(BEGIN|END):([\w-]+)$/gm;
const PART_MARK = /^(BEGIN|END)(?=[;:])/gm;
/** They lie in a calendar itself. */
const IS_COMPONENT = /^V(?:EVENT|TODO|JOURNAL|FREEBUSY|TIMEZONE)$/;

/** The pieces of a calendar file's text. */
export interface DividedCalendar {
  /** The lines of the last calendar itself. */
  readonly properties: string;
  /** Events, time zones and the like, of all calendars in the file. */
  readonly components: readonly string[];
  /** Components that never end, or in which something doesn't. */
  readonly damaged: readonly string[];
  /** Nothing says that this is all. */
  readonly isCutOff: boolean;
}

export function divideCalendar(text: string): DividedCalendar {
  const components: string[] = [];
  const damaged: string[] = [];
  let properties: string[] = [];
  let open: { readonly name: string; readonly start: number } | undefined;
  let end = 0;
  let isCutOff = true;
  const leaveOpen = (index: number) => {
    if (open) damaged.push(text.slice(open.start, index));
    else properties.push(text.slice(end, index).trim());
    open = undefined;
  };
  for (const { 0: line, 1: kind, 2: name = "", index } of text.matchAll(MARK)) {
    const isCalendar = name === "VCALENDAR";
    // Others lie within the open one, which ends at the latest where the next begins.
    const isNext = kind === "BEGIN" && IS_COMPONENT.test(name);
    if (open && !isCalendar && !isNext && open.name !== name) continue;
    if (kind === "END" && open?.name === name) {
      const component = text.slice(open.start, index + line.length);
      (isClosed(component) ? components : damaged).push(component);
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
  return { properties: properties.filter(Boolean).join("\n"), components, damaged, isCutOff };
}

/** The parser would put all that follows into a part that doesn't end, such as an alarm. */
function isClosed(component: string): boolean {
  const marks = Array.from(component.replace(/\n[ \t]/g, "").matchAll(PART_MARK), ([kind]) => kind);
  let depth = 0;
  return marks.every((kind, index) => {
    depth += kind === "BEGIN" ? 1 : -1;
    return depth === 0 ? index === marks.length - 1 : index < marks.length - 1;
  });
}
