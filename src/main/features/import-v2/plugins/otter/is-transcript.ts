import { readSpeakerLine } from "./parse-transcript.ts";

/** Whether a text tells who spoke and when. A mere timetable has nothing between its times. */
export function isTranscript(text: string): boolean {
  const lines = text.split("\n").map((line) => line.trim());
  return lines.some((line, index) => {
    if (!readSpeakerLine(line)?.speaker) return false;
    const next = lines.slice(index + 1).find(Boolean);
    return next !== undefined && readSpeakerLine(next) === undefined;
  });
}
