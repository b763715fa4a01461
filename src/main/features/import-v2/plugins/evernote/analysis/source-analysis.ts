/**
 * Defines the shape of an analysis, the same for one file and for several merged ones. Collectors
 * fill one section each or a few, and the merge joins section by section. The unions of counter
 * names below type the records, so a counter added there must also be supplied by its collector.
 * Optional fields are left out when unknown, whereas counts are present even at 0.
 */
type Counts = Readonly<Record<string, number>>;

/** What one or several exports hold, whatever the import makes of it. Times are ISO texts. */
export interface EnexSourceAnalysis {
  readonly version: 1;
  readonly totalNotes: number;
  readonly export: {
    readonly application?: string;
    /**
     * Comes from the attributes of the export, unlike the `version` above, which belongs to this
     * format.
     */
    readonly version?: string;
    readonly exportDate?: string;
    readonly fileCount: number;
    readonly totalFileSizeBytes: number;
  };
  readonly temporal: {
    readonly earliestCreated?: string;
    readonly latestCreated?: string;
    readonly earliestUpdated?: string;
    readonly latestUpdated?: string;
    /**
     * Spans the creation times alone and is missing when there are none.
     */
    readonly dateSpanDays?: number;
    readonly notesByYear: Counts;
    /**
     * Includes notes whose time could not be read.
     */
    readonly missingCreatedCount: number;
    readonly missingUpdatedCount: number;
  };
  readonly notebooks: { readonly count: number; readonly notesByNotebook: Counts };
  readonly tags: {
    readonly uniqueTagCount: number;
    readonly notesByTag: Counts;
    readonly untaggedNoteCount: number;
    readonly maxTagsPerNote: number;
    /**
     * Rounded to two decimals; notes without tags are part of the divisor.
     */
    readonly avgTagsPerNote: number;
  };
  readonly contentStructure: Readonly<Record<ContentCounter, number>> & {
    readonly rawContentSize: {
      readonly totalBytes: number;
      /**
       * 0 when there are no notes.
       */
      readonly minBytes: number;
      readonly maxBytes: number;
      readonly avgBytes: number;
    };
  };
  readonly tasks: Readonly<Record<TaskCounter, number>>;
  readonly resources: Readonly<Record<ResourceCounter, number>> & {
    readonly uniqueMimeTypes: readonly string[];
    readonly byCategory: Readonly<
      Record<ResourceCategory, { readonly count: number; readonly bytes: number }>
    >;
  };
  readonly geospatial: Readonly<Record<PlaceCounter, number>>;
  readonly authorship: Readonly<Record<"webClipCount" | "withContentClass" | "withSubjectDate", number>> & {
    readonly authorCounts: Counts;
    readonly sourceApplicationCounts: Counts;
  };
  readonly reminders: Readonly<Record<ReminderCounter, number>>;
  readonly dataQuality: Readonly<Record<QualityCounter, number>> & {
    /**
     * `total` is the sum of the other two.
     */
    readonly validationErrors: { readonly fatal: number; readonly error: number; readonly total: number };
  };
}

/**
 * Each counts notes, at most once per note, but one note may raise several.
 */
export type ContentCounter =
  | "notesWithTables"
  | "notesWithCodeBlocks"
  | "notesWithTaskGroups"
  | "notesWithLegacyCheckboxes"
  | "notesWithEncryptedSections"
  | "notesWithHighlights"
  | "notesWithTableOfContents"
  | "notesWithTranscriptions"
  | "notesWithHorizontalRules"
  | "notesWithLists"
  | "notesWithInlineImages"
  | "notesWithEmptyContent";

/**
 * `totalTasks` can exceed open and completed tasks together, as a task may have another state. The
 * last three are independent of the state.
 */
export type TaskCounter =
  "totalTasks" | "openTasks" | "completedTasks" | "withDueDate" | "recurringTasks" | "flaggedTasks";

export type ResourceCounter =
  | "totalCount"
  /** One that a note holds several times counts once, as in the vault. */
  | "distinctCount"
  | "totalBytes"
  | "notesWithResources"
  | "notesWithoutResources"
  | "withRecognitionData"
  | "withCameraMetadata";

/**
 * "other" takes whatever `inferMediaType` regards as a plain file.
 */
export type ResourceCategory = "image" | "pdf" | "audio" | "video" | "other";

/**
 * A location needs both latitude and longitude. `resourcesWithGps` counts attachments, the others
 * notes.
 */
export type PlaceCounter = "notesWithLocation" | "resourcesWithGps" | "notesWithPlaceName";

/** Of a reminder, the time may be missing: it is then a mere mark on top of the list. */
export type ReminderCounter = "notesWithReminder" | "withReminderTime" | "completedReminders";

/**
 * The timestamp counters count times, so one note can add 2: its creation and its update.
 */
export type QualityCounter =
  | "validationWarnings"
  | "timestampsBeforeEpoch"
  | "timestampsAfterExport"
  | "duplicateTitleNoteCount"
  | "notesWithEmptyTitle";
