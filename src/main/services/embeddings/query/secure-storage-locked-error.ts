/** A service's key is needed, and the system's secure storage has not been opened in this run. */
export class SecureStorageLockedError extends Error {
  override readonly name = "SecureStorageLockedError";
  readonly code = "SECURE_STORAGE_LOCKED";
  readonly provider: string;
  readonly secretName: string;

  constructor(provider: string, secretName: string) {
    super(
      `Secure storage is locked: the key of provider '${provider}' can't be read (secret: ${secretName})`,
    );
    this.provider = provider;
    this.secretName = secretName;
  }
}
