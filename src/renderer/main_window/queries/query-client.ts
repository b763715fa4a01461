import { QueryClient } from "@tanstack/react-query";

const FRESH_MS = 30_000;

/** Answers come from this computer: nothing depends on a network, and asking again after an error is the user's choice. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: { networkMode: "always", retry: false, staleTime: FRESH_MS, refetchOnWindowFocus: false },
    mutations: { networkMode: "always", retry: false },
  },
});
