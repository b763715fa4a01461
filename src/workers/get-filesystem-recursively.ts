/*
 * Answers the message that starts this thread with what `runInventoryWorker` makes of it.
 */
import { runInventoryWorker } from "../main/filesystem/inventory/run-inventory-worker.ts";
import { answerStartMessage } from "../main/libs/answer-start-message.ts";

answerStartMessage(runInventoryWorker);
