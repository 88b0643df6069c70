import { useEffect } from "react";
import { useOwned } from "../../toolkit/use-value.ts";
import type { DriveApi } from "../drive-api.ts";
import { VideoResumes } from "./video-resumes.ts";

/** The films that were begun, for a screen: they are read anew each time when one was watched. */
export function useVideoResumes(api: DriveApi, options?: ConstructorParameters<typeof VideoResumes>[1]): VideoResumes {
  const resumes = useOwned(() => new VideoResumes(api, options));
  useEffect(() => api.filmsWatched.listen(() => void resumes.refresh()), [api, resumes]);
  return resumes;
}
