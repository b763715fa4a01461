export type ErrorDetails = Record<string, unknown>;

/** The form in which a subsystem's error can travel to the window. */
export interface IpcError {
  code: string;
  message: string;
  details: ErrorDetails;
  stack?: string;
}

export type SubSystemErrorKind<Kind extends SubSystemError = SubSystemError> = new (
  message: string,
  subsystemName: string,
  details?: ErrorDetails,
  options?: ErrorOptions,
) => Kind;

/** The base of the errors that subsystems raise: their code and details reach whoever asked. */
export abstract class SubSystemError extends Error {
  /** One fixed code for each concrete kind. */
  abstract readonly code: string;
  readonly subsystemName: string;
  readonly details: ErrorDetails;

  constructor(message: string, subsystemName: string, details: ErrorDetails = {}, options?: ErrorOptions) {
    super(message, options);
    this.name = new.target.name;
    this.subsystemName = subsystemName;
    this.details = details;
  }

  toIpcError(): IpcError {
    return {
      code: this.code,
      message: this.message,
      details: { ...this.details, subsystemName: this.subsystemName, errorType: this.name },
      stack: this.stack,
    };
  }
}
