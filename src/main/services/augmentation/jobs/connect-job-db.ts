import Database from "better-sqlite3";
import { AugmentationJobDb } from "./augmentation-job-db.ts";

/** Opens a task database once more, for the thread that fills it. */
export function connectJobDb(path: string, jobId: string): AugmentationJobDb {
  const raw = new Database(path, { fileMustExist: true });
  setUpJobConnection(raw);
  return new AugmentationJobDb(raw, jobId);
}

export function setUpJobConnection(raw: Database.Database): void {
  raw.pragma("synchronous = NORMAL");
  raw.pragma("busy_timeout = 5000");
  raw.pragma("cache_size = -2000");
}
