// A scope names one stored secret: its kind, its service and whatever else tells it apart, joined by colons.

export function getSecretTypeFromScope(scope: string): string {
  return scope.split(":")[0] || "unknown";
}

export function getServiceFromScope(scope: string): string {
  return scope.split(":")[1] || "unknown";
}

/** The scope as logs, errors and events may tell it: without the one-time token of a sign-in in progress. */
export function shownScope(scope: string): string {
  return scope.replace(/(?<=^oauth:(?:state|pkce):).+/s, "[redacted]");
}

/** Such secrets last for minutes, and nobody enters them. */
export function isOfSignInProgress(scope: string): boolean {
  return /^oauth:(?:state|pkce):/.test(scope);
}
