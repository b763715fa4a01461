import type { OAuthService } from "./oauth-service.ts";

// Apart from the service, so that the sign-in window, which the service opens, finds it too.
let running: OAuthService | undefined;

export function setRunningOAuthService(service: OAuthService | undefined): void {
  running = service;
}

export function getRunningOAuthService(): OAuthService | undefined {
  return running;
}
