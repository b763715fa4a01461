import { useEffect, useEffectEvent } from "react";
import { bridge } from "./bridge.ts";

/** An event of the main part's bus, as the page gets it. */
export interface PushedEvent<Data = unknown> {
  readonly id: string;
  readonly type: string;
  readonly timestamp: number;
  readonly data: Data;
}

/** Hears what the main part pushes on these channels while the component is shown. */
export function usePushed<Message>(
  channels: string | readonly string[],
  listener: (message: Message, channel: string) => void,
): void {
  const hear = useEffectEvent(listener);
  const names = typeof channels === "string" ? channels : channels.join(" ");
  useEffect(() => {
    const ends = names.split(" ").map((name) => bridge.on<Message>(name, (message) => hear(message, name)));
    return () => {
      for (const end of ends) end();
    };
  }, [names]);
}
