/*
 * Offers `examineVaultFile` as it is for a worker thread to run.
 */
import { examineVaultFile } from "../main/database/vault/examine-vault-file.ts";

export default examineVaultFile;
