/*
 * Offers `completeVaultDatabase` as it is for a worker thread to run.
 */
import { completeVaultDatabase } from "../main/services/vault/rehydration/complete-vault-database.ts";

export default completeVaultDatabase;
