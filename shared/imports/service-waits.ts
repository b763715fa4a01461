/** What an import says while the service that it reads can't go on. People are shown it as it stands. */
export const SERVICE_WAITS = {
  CONNECTION: "Waiting for the internet connection",
  TOO_MANY_REQUESTS: "Waiting until the service takes more requests",
  OUT_OF_ORDER: "Waiting until the service answers again",
} as const;
