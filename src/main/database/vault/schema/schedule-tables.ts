/*
 * Defines schedules and the two lookup tables for their type and status. Each word is unique in
 * its lookup table, so a schedule can name it by one row instead of repeating the text.
 */
import type { TableDefinition } from "../../tables/table-definition.ts";
import { naming, REQUIRED_INTEGER, REQUIRED_TEXT, ROW_ID, TEXT, UNIQUE_TEXT } from "./columns.ts";

export const scheduleType: TableDefinition = {
  name: "schedule_type",
  columns: { _id: ROW_ID, type: UNIQUE_TEXT },
};

export const scheduleStatus: TableDefinition = {
  name: "schedule_status",
  columns: { _id: ROW_ID, status: UNIQUE_TEXT },
};

export const schedule: TableDefinition = {
  name: "schedule",
  columns: {
    _id: ROW_ID,
    guid: UNIQUE_TEXT,
    name: REQUIRED_TEXT,
    type: naming("schedule_type"),
    status: naming("schedule_status"),
    ctime: REQUIRED_INTEGER,
    mtime: REQUIRED_INTEGER,
    metadata: TEXT,
  },
};
