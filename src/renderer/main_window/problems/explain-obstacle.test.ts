/*
 * Checks that a lack of room is told with both sizes from the message, that known failures get
 * their usual explanation, and that unknown ones are quoted as the database's words.
 */
import { expect, it } from "vitest";
import { explainObstacle } from "./explain-obstacle.ts";

it.each([
  [
    "Insufficient disk space for backup of Letters. Required: 4.5 GB, Available: 1.2 GB",
    "For a while, this takes 4.5 GB of free space, and the drive has 1.2 GB. Make room on it, then try again.",
  ],
  ["database or disk is full", "The drive is full. Make room on it, then try again."],
  ["no such column: datastore", "The database says: no such column: datastore."],
])("“%s” is told as “%s”", (message, told) => {
  expect(explainObstacle(message)).toBe(told);
});
