/**
 * Kinds of database work that are permitted and counted separately from one another.
 */
export type DatabaseOperation = "read" | "write" | "delete";
