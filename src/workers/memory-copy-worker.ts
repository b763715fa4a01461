/*
 * Offers `runMemoryCopyTask` as it is for a worker thread to run.
 */
import { runMemoryCopyTask } from "../main/services/agent/memory/copies/memory-copy-task.ts";

export default runMemoryCopyTask;
