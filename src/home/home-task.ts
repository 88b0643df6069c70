/** What somebody is doing on the home page: a press of the back button ends it before it leads anywhere. */
export interface HomeTask {
  readonly kind: "search" | "edit";
  end(): void;
}
