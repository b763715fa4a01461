/*
 * Offers `takeOverFromOldDatabase` as it is for a worker thread to run.
 */
import { takeOverFromOldDatabase } from "../main/services/vault/rehydration/take-over-from-old-database.ts";

export default takeOverFromOldDatabase;
