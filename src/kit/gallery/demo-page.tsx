import type { ReactNode } from "react";

/** A page of the gallery. */
export function DemoPage({ title, children }: { title: string; children: ReactNode }) {
  return (
    <main className="page">
      <h1>{title}</h1>
      {children}
    </main>
  );
}

/** Components that show one thing, side by side or, with `wide`, below each other. */
export function State({ name, wide, children }: { name: string; wide?: boolean; children?: ReactNode }) {
  return (
    <section aria-label={name}>
      <h2 className="state">{name}</h2>
      <div className={wide ? "column" : "row"}>{children}</div>
    </section>
  );
}
