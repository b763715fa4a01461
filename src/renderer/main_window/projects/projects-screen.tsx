/*
 * Shows the screen for /projects and for /projects/ with an id. It settles the cases in turn: a
 * failed read, a read still under way, the named project, an id that matches none, a vault without
 * projects, and last the list. The order matters, since the later steps rely on data that the
 * earlier ones have checked.
 */
import { FolderKanban, Plus, SearchX } from "lucide-react";
import { ScreenSkeleton } from "../frame/screen-skeleton.tsx";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { Screen } from "../primitives/screen.tsx";
import { Problem } from "../problems/problem.tsx";
import { goTo, useRoute } from "../routing/route.ts";
import { AllProjects } from "./all-projects.tsx";
import { OneProject } from "./one-project.tsx";
import { askAboutProject } from "./project-question.ts";
import { useProjects } from "./use-projects.ts";

/** The projects, or the one that the address names. */
export default function ProjectsScreen() {
  const [, id] = useRoute().parts;
  const { data: projects, error, refetch } = useProjects();
  if (error) {
    return (
      <Screen title="Projects" width="text">
        <Problem what="The projects could not be read." error={error} onRetry={refetch} />
      </Screen>
    );
  }
  // Has to come before the search by id: until the list is here, an unknown id cannot be told from
  // one that is not loaded yet.
  if (!projects) return <ScreenSkeleton />;
  // Without an id, Number(undefined) is NaN and matches nothing, so the code runs on to the list.
  // An id such as “abc” gives NaN too, but stops at the check for undefined below.
  const project = projects.find(({ _id }) => _id === Number(id));
  // The key makes React mount anew when the address moves from one project to another, so no
  // component state of the former is carried over.
  if (project) return <OneProject key={project.guid} project={project} />;
  if (id !== undefined) {
    return (
      <Screen title="Projects" width="full">
        <EmptyState
          icon={SearchX}
          title="This project is not in the vault"
          actions={<Button onClick={() => goTo("/projects")}>All projects</Button>}
        >
          It was deleted, or belongs to another vault.
        </EmptyState>
      </Screen>
    );
  }
  const newProject = (
    <Button icon={Plus} kind="primary" onClick={() => askAboutProject({ kind: "create" })}>
      New project
    </Button>
  );
  if (projects.length === 0) {
    return (
      <Screen title="Projects" width="full">
        <EmptyState icon={FolderKanban} title="One place for one matter" actions={newProject}>
          A move, a book, a trip: a project has documents of its own, and an assistant that reads only the
          sources and searches that you choose for it.
        </EmptyState>
      </Screen>
    );
  }
  return (
    <Screen title="Projects" width="text" actions={newProject}>
      <AllProjects projects={projects} />
    </Screen>
  );
}
