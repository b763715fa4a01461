import { Columns2, GraduationCap } from "lucide-react";
import { Store } from "../../bridge/store.ts";
import type { MenuGroups } from "../../primitives/menu.tsx";

/** An answer that somebody wants to know more about. */
export interface LookedAtAnswer {
  readonly kind: "grade" | "compare";
  /** Names the answer's run. */
  readonly executionId: string;
}

export const lookedAtAnswer = new Store<LookedAtAnswer | null>(null);

export const lookBackMenu = (executionId: string): MenuGroups => [
  [
    {
      ...{ label: "Compare with another answer", icon: Columns2 },
      onSelect: () => lookedAtAnswer.set({ kind: "compare", executionId }),
    },
    {
      ...{ label: "Have it graded", icon: GraduationCap },
      onSelect: () => lookedAtAnswer.set({ kind: "grade", executionId }),
    },
  ],
];
