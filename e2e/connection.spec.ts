import { expect, test } from "./app.ts";

test("a newer page takes over, the older one says so and can take it back", async ({ app, host, context }) => {
  const newer = await context.newPage();
  await newer.goto(host.address);
  await expect(app.getByText("Nimbrel is open in another window")).toBeVisible();

  await app.getByRole("button", { name: "Use it here" }).click();
  await expect(newer.getByText("Nimbrel is open in another window")).toBeVisible();
  await expect(app.getByText("Nimbrel is open in another window")).toBeHidden();
});

test("a host that has gone is told, and the page doesn't get lost in trying again", async ({ app, host }) => {
  await host.stop("SIGKILL");
  await expect(app.getByText("Nimbrel has stopped")).toBeVisible();
  await app.getByRole("button", { name: "Try again" }).click();
  await expect(app.getByText("Nimbrel still can't be reached.")).toBeVisible();
});
