/*
 * Takes the place of the results when a search was stopped before it had any, and leaves starting
 * again to its caller.
 */
import { CircleStop } from "lucide-react";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";

export const SearchStopped = ({ onResume }: { onResume: () => void }) => (
  <EmptyState
    icon={CircleStop}
    title="Search stopped"
    actions={<Button onClick={onResume}>Search again</Button>}
  >
    Very short and very common words take long in a large vault. A rarer one makes it quicker.
  </EmptyState>
);
