import { Brain } from "lucide-react";
import { Button } from "../../primitives/button.tsx";
import { goTo } from "../../routing/route.ts";

/** Nothing here works without one. */
export const NoModel = () => (
  <div className="flex flex-wrap items-center gap-x-4 gap-y-3 rounded-lg bg-warning p-4 text-warning-foreground">
    <Brain aria-hidden className="size-5 shrink-0" />
    <div className="min-w-0 flex-[1_1_16rem]">
      <p className="font-medium">No agent can answer yet</p>
      <p className="mt-0.5">They need a language model: one on this computer, or a key for a service.</p>
    </div>
    <Button onClick={() => goTo("/settings/models", { back: window.location.hash })}>Set up a model</Button>
  </div>
);
