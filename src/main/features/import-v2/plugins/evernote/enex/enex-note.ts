import type { ParsePosition } from "./parse-position.ts";

/** A note of an export. Its attachments follow the node of its body. */
export interface EnexNote {
  readonly type: "enexNote";
  readonly data: EnexNoteData;
  readonly children: [EnexContent, ...EnexAttachment[]];
}

/** Times are texts of the form `20240131T235959Z`, as they stand in the file. */
export interface EnexNoteData {
  title: string;
  readonly tags: string[];
  created?: string;
  updated?: string;
  noteAttributes?: EnexNoteAttributes;
  tasks?: EnexTask[];
}

/** Fields beyond these are kept as texts, under the element's name in camel case. */
export interface EnexNoteAttributes {
  author?: string;
  source?: string;
  sourceUrl?: string;
  sourceApplication?: string;
  contentClass?: string;
  subjectDate?: string;
  latitude?: number;
  longitude?: number;
  altitude?: number;
  placeName?: string;
  reminderTime?: string;
  reminderDoneTime?: string;
  reminderOrder?: number;
  applicationData?: EnexApplicationData[];
  [field: string]: EnexAttribute;
}

export type EnexAttribute = string | number | boolean | EnexApplicationData[] | undefined;

export interface EnexApplicationData {
  readonly key: string;
  value: string;
}

/** The body: its markup as it stood, and the tree that is made of it later. */
export interface EnexContent {
  readonly type: "enexContent";
  rawContent: string;
  children: { readonly type: string }[];
}

export type EnexAttachment = EnexResource | EnexResourceRef;

export interface EnexResourceFields {
  /** MD5 of the bytes, in lower case: the body refers to an attachment by it. */
  readonly hash: string;
  readonly mime: string;
  readonly width?: number;
  readonly height?: number;
  readonly duration?: number;
  readonly fileName?: string;
  readonly attachment?: boolean;
  readonly attributes?: EnexResourceAttributes;
  /** What was recognised in a picture, as XML. */
  readonly recognition?: string;
}

/** An attachment in memory. */
export interface EnexResource {
  readonly type: "enexResource";
  readonly data: EnexResourceFields & {
    /** The bytes in base64. */
    data: string;
    readonly size?: number;
    readonly alternateData?: string;
  };
  readonly position?: ParsePosition;
}

/** An attachment whose bytes were written to a file while the export was read. */
export interface EnexResourceRef {
  readonly type: "enexResourceRef";
  readonly data: EnexResourceFields & {
    readonly sha256: string;
    readonly filePath: string;
    readonly size: number;
  };
}

export interface EnexResourceAttributes {
  cameraMake?: string;
  cameraModel?: string;
  latitude?: number;
  longitude?: number;
  altitude?: number;
  timestamp?: string;
  sourceUrl?: string;
  fileName?: string;
  attachment?: boolean;
  applicationData?: EnexApplicationData[];
  [field: string]: EnexAttribute;
}

export interface EnexTask {
  title?: string;
  created?: string;
  updated?: string;
  /** "open" or "completed". */
  taskStatus?: string;
  taskFlag?: boolean;
  sortWeight?: string;
  noteLevelID?: string;
  /** The `--en-id` of the group in the body that shows the task. */
  taskGroupNoteLevelID?: string;
  dueDate?: string;
  dueDateUIOption?: string;
  timeZone?: string;
  /** When it reminds of itself. */
  reminders?: string[];
  recurrence?: string;
  repeatAfterCompletion?: boolean;
  statusUpdated?: string;
  creator?: string;
  lastEditor?: string;
}

/** What the element around all notes says of the export. */
export interface EnexExportAttributes {
  exportDate?: string;
  application?: string;
  version?: string;
}

export interface EnexRoot {
  readonly type: "enexRoot";
  readonly attributes: EnexExportAttributes;
  readonly children: EnexNote[];
  readonly position?: ParsePosition;
}
