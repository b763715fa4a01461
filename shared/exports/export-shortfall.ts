/** What an export didn't bring along, and what went wrong. */
export interface ExportShortfall {
  readonly missingDocuments: number;
  readonly missingFiles: number;
  /** As the main part tells it. */
  readonly problems: readonly string[];
}
