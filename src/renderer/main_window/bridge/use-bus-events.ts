import { useEffect, useState } from "react";
import { bridge } from "./bridge.ts";

/** An event as the main part's bus pushes it to the page. */
export interface PushedEvent {
  readonly id: string;
  readonly type: string;
  readonly timestamp: number;
  readonly data: unknown;
}

/** The latest events of one pushed channel, newest first. */
export function useBusEvents(channel: string, kept: number): [readonly PushedEvent[], (id: string) => void] {
  const [events, setEvents] = useState<readonly PushedEvent[]>([]);
  useEffect(
    () =>
      bridge.on<PushedEvent>(channel, (event) => setEvents((earlier) => [event, ...earlier].slice(0, kept))),
    [channel, kept],
  );
  const dismiss = (id: string) => setEvents((earlier) => earlier.filter((event) => event.id !== id));
  return [events, dismiss];
}
