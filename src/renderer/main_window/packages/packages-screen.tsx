/*
 * Decides from the route and the list of packages what the screen shows: a problem, a skeleton,
 * one package, a notice that it is gone, an introduction or the list. The returns run from the
 * most specific case to the general one, and their order matters. The single package is picked
 * from the same list, without a request of its own.
 */
import { Package, SearchX } from "lucide-react";
import { ScreenSkeleton } from "../frame/screen-skeleton.tsx";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { Screen } from "../primitives/screen.tsx";
import { Problem } from "../problems/problem.tsx";
import { useListInstead } from "../routing/places.ts";
import { goTo, useRoute } from "../routing/route.ts";
import { OnePackage } from "./one-package.tsx";
import { PackageRow } from "./package-row.tsx";
import { usePackages } from "./packages.ts";

/** Text of the vault that was prepared for AI programs. */
export default function PackagesScreen() {
  // For `/packages/abc` this is "abc"; for `/packages` it is undefined.
  const [, jobId] = useRoute().parts;
  const { data: packages, error, refetch } = usePackages();
  const chosen = packages?.find((summary) => summary.jobId === jobId);
  // `chosen` is also undefined while the list loads, so a package counts as gone only once the
  // list is there.
  const isGone = packages !== undefined && jobId !== undefined && !chosen;
  // Has to stay above the returns, since React needs the same hooks in every render.
  useListInstead(isGone);
  // Comes before the data: after a failed refetch the query can hold both an error and the earlier
  // list, and then the problem is shown.
  if (error) {
    return (
      <Screen title="Packages for AI programs" width="text">
        <Problem what="The packages could not be read." error={error} onRetry={() => void refetch()} />
      </Screen>
    );
  }
  if (!packages) return <ScreenSkeleton />;
  // The key gives each package a fresh component, so no state carries over from one to the next. A
  // package that is at work, failed or stopped falls through to the list.
  if (chosen?.status === "succeeded") return <OnePackage key={chosen.jobId} summary={chosen} />;
  // Precedes the check for an empty list, so a link to a deleted package says so even when no
  // packages are left.
  if (isGone) {
    return (
      <Screen title="Packages for AI programs" width="full">
        <EmptyState
          icon={SearchX}
          title="This package is not in the vault"
          actions={<Button onClick={() => goTo("/packages")}>All packages</Button>}
        >
          It was deleted, or belongs to another vault.
        </EmptyState>
      </Screen>
    );
  }
  if (packages.length === 0) {
    return (
      <Screen title="Packages for AI programs" width="full">
        <EmptyState
          icon={Package}
          title="Text for an AI program, with its sources"
          actions={<Button onClick={() => goTo("/browse")}>Browse</Button>}
        >
          Choose “Pack for an AI program” in the menu of an entry, a collection, rows in a table or of what a
          search found. The text is put together here, to copy or to hand over.
        </EmptyState>
      </Screen>
    );
  }
  return (
    <Screen title="Packages for AI programs" width="text">
      <ul className="-mx-3 flex flex-col gap-0.5 text-left">
        {packages.map((summary) => (
          <PackageRow key={summary.jobId} summary={summary} />
        ))}
      </ul>
    </Screen>
  );
}
