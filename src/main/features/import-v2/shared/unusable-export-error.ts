/**
 * Says what is wrong with an export, and what helps, in the words of the person who picked it. Names and texts of theirs
 * stand in quotation marks: the history keeps the message without them.
 */
export class UnusableExportError extends Error {
  override readonly name = "UnusableExportError";

  static damaged(exporter: string, damage: string, cause?: unknown): UnusableExportError {
    return new UnusableExportError(`${damage} Please ask ${exporter} for the export again.`, { cause });
  }

  static otherFile(exporter: string, contents: string): UnusableExportError {
    const advice = `Please choose the whole export, as you have downloaded it, or ask ${exporter} for it again.`;
    return new UnusableExportError(`The file holds no ${contents} of ${exporter}. ${advice}`);
  }
}
