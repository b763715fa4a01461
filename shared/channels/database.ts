/** Also the window channel on which it arrives. */
export const DatabaseEventType = {
  /** A file that could not be used any more was set aside, and a new one took its place. */
  REPLACED: "database:replaced",
} as const;

export interface ReplacedDatabase {
  /** The file's name, as "eventstore.db". */
  readonly database: string;
  /** Where the old file is kept. */
  readonly keptPath: string;
  /** What the user should know. */
  readonly summary: string;
  /** The same with the place of the old file. */
  readonly message: string;
}
