/*
 * Offers `runOverwritingTask` as it is for a worker thread to run.
 */
import { runOverwritingTask } from "../main/database/overwriting/overwriting-task.ts";

export default runOverwritingTask;
