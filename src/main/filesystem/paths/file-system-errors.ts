/** A file operation failed in a way that callers can tell apart, by class or by `code`. */
export class FileSystemError extends Error {
  override readonly name: string = "FileSystemError";
  readonly code: string;
  /** The virtual path that failed. */
  readonly path?: string;

  constructor(message: string, code: string, path?: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
    this.path = path;
  }
}

export class PermissionError extends FileSystemError {
  override readonly name = "PermissionError";

  constructor(message: string, path?: string, options?: ErrorOptions) {
    super(message, "PERMISSION_DENIED", path, options);
  }
}

export class NotFoundError extends FileSystemError {
  override readonly name = "NotFoundError";

  constructor(message: string, path?: string, options?: ErrorOptions) {
    super(message, "NOT_FOUND", path, options);
  }
}

export class QuotaExceededError extends FileSystemError {
  override readonly name = "QuotaExceededError";

  constructor(message: string, path?: string, options?: ErrorOptions) {
    super(message, "QUOTA_EXCEEDED", path, options);
  }
}

/** The virtual path is malformed, escapes its root or has a scheme that the operation does not serve. */
export class InvalidPathError extends FileSystemError {
  override readonly name = "InvalidPathError";

  constructor(message: string, path?: string, options?: ErrorOptions) {
    super(message, "INVALID_PATH", path, options);
  }
}

export class AlreadyExistsError extends FileSystemError {
  override readonly name = "AlreadyExistsError";

  constructor(message: string, path?: string, options?: ErrorOptions) {
    super(message, "ALREADY_EXISTS", path, options);
  }
}

export class DirectoryNotEmptyError extends FileSystemError {
  override readonly name = "DirectoryNotEmptyError";

  constructor(message: string, path?: string, options?: ErrorOptions) {
    super(message, "DIRECTORY_NOT_EMPTY", path, options);
  }
}
