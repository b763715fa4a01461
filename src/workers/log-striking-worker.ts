/*
 * Offers `strikeLogLines` as it is for a worker thread to run.
 */
import { strikeLogLines } from "../main/core/logging/strike-log-lines.ts";

export default strikeLogLines;
