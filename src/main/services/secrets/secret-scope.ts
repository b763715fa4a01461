// A scope names one stored secret: its kind, its service and whatever else tells it apart, joined by colons.

export function getSecretTypeFromScope(scope: string): string {
  return scope.split(":")[0] || "unknown";
}

export function getServiceFromScope(scope: string): string {
  return scope.split(":")[1] || "unknown";
}
