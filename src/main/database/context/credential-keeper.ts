/*
 * Implements the credential half of a context persistence by delegation, so that subclasses add
 * only the storage of states.
 */
import { CredentialStorage } from "./credential-storage.ts";

/** What every context persistence has in common: it hands credentials on to their storage. */
export abstract class CredentialKeeper {
  protected readonly credentials: CredentialStorage;

  /**
   * Without an argument each keeper gets a storage of its own. Passing one in lets several keepers
   * share credentials and their log.
   */
  constructor(credentials = new CredentialStorage()) {
    this.credentials = credentials;
  }

  getCredential(contextId: string, key: string): string | undefined {
    return this.credentials.getCredential(contextId, key);
  }

  setCredential(contextId: string, key: string, value: string): void {
    this.credentials.setCredential(contextId, key, value);
  }

  removeCredential(contextId: string, key: string): void {
    this.credentials.removeCredential(contextId, key);
  }

  listCredentialKeys(contextId: string): string[] {
    return this.credentials.listCredentialKeys(contextId);
  }
}
