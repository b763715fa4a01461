/*
 * Sums up a project's scope rules in a link to its sources page. The rules and the readable
 * sources come from two separate queries, and `describeScope` joins them into words. An empty
 * description turns the link into an invitation to choose.
 */
import { Skeleton } from "../../primitives/skeleton.tsx";
import { useReadableDatastores } from "../../queries/datastores.ts";
import { hrefTo } from "../../routing/route.ts";
import { describeScope } from "./describe-scope.ts";
import { useScopeRules } from "./use-scope.ts";

/** Says beside the documents what else the project's assistant reads. */
export function ScopeLine({ projectId }: { readonly projectId: number }) {
  const { data: sources } = useReadableDatastores();
  const { data: rules, isError } = useScopeRules(projectId);
  // Comes before the check for data: a failed first fetch leaves `rules` undefined, and the
  // skeleton would stay for good.
  if (isError) return null;
  if (!rules || !sources) return <Skeleton className="h-5 w-2/3" />;
  const words = describeScope(rules, sources);
  return (
    <a
      href={hrefTo(`/projects/${projectId}/sources`)}
      className="line-clamp-2 rounded break-words text-text-tertiary underline-offset-2 hover:text-text-link hover:underline"
    >
      {words ? (
        `Covers: ${words}`
      ) : (
        <>
          The assistant of this project reads only what you write here.{" "}
          <span className="text-text-link">Choose what else</span>
        </>
      )}
    </a>
  );
}
