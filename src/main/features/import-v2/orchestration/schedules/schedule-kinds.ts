/** What a scheduled import is called, by its source. */
export interface ScheduleKind {
  /** In messages for the person. */
  readonly name: string;
  readonly nameInLog: string;
  readonly taskIdPrefix: string;
  readonly taskNamePrefix: string;
}

export const SCHEDULE_KINDS = {
  roam: {
    name: "Roam",
    nameInLog: "Roam",
    taskIdPrefix: "roam-auto-import-",
    taskNamePrefix: "Roam Auto Import: ",
  },
  iMessage: {
    name: "iMessage",
    nameInLog: "iMessage",
    taskIdPrefix: "imessage-auto-import-",
    taskNamePrefix: "iMessage Auto Import: ",
  },
  folder: {
    name: "folder",
    nameInLog: "filesystem",
    taskIdPrefix: "filesystem-auto-import-",
    taskNamePrefix: "Folder Auto Import: ",
  },
  appleNotes: {
    name: "Apple Notes",
    nameInLog: "Apple Notes",
    taskIdPrefix: "apple-notes-auto-import-",
    taskNamePrefix: "Apple Notes Auto Import: ",
  },
  chromiumBookmarks: {
    name: "browser bookmarks",
    nameInLog: "Chromium bookmarks",
    taskIdPrefix: "chromium-bookmarks-auto-import-",
    taskNamePrefix: "Browser Bookmarks Auto Import: ",
  },
  localAi: {
    name: "Local AI",
    nameInLog: "Local AI",
    taskIdPrefix: "local-ai-auto-import-",
    taskNamePrefix: "Local AI Auto Import: ",
  },
  readwise: {
    name: "Readwise",
    nameInLog: "Readwise",
    taskIdPrefix: "readwise-auto-import-",
    taskNamePrefix: "Readwise Auto Import: ",
  },
} as const satisfies Readonly<Record<string, ScheduleKind>>;
