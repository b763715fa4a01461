const NAMES_A_ZONE = /[+-]\d{2}:?\d{2}|z|utc|gmt|\b[ecmp][sd]t\b/i;

/** Reads the line that begins a message: "From", the sender, and when it arrived. */
export function readEnvelopeLine(line: string): { returnPath: string; time: Date | undefined } {
  const [, returnPath = "", ...date] = line.split(/\s+/);
  return { returnPath, time: readTime(date.join(" ")) };
}

/** What names no zone is taken for universal time, in which most programs write it. */
export function readTime(text: string): Date | undefined {
  const readings = NAMES_A_ZONE.test(text) ? [text] : [`${text} +00:00`, text];
  return readings.map((reading) => new Date(reading)).find((time) => !Number.isNaN(time.getTime()));
}
