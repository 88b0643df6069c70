import { expect } from "@playwright/test";
import { test } from "./kit-gallery.ts";

test("a button is busy while its action runs, and its failure leaves it usable", async ({ page, openDemo }) => {
  const errors: string[] = [];
  page.on("console", (message) => message.type() === "error" && errors.push(message.text()));
  await openDemo("Buttons");
  const save = page.getByRole("button", { name: "Save", exact: true });
  await save.press("Enter");
  await expect(save).toHaveAttribute("aria-busy", "true");
  await expect(save).toBeFocused();
  await page.getByRole("button", { name: "End saving" }).click();
  await expect(save).not.toHaveAttribute("aria-busy");

  await page.getByRole("button", { name: "Fail" }).click();
  await expect.poll(() => errors.join()).toContain('button "Fail"');
  await expect(page.getByRole("button", { name: "Fail" })).toBeEnabled();
});

test("a row answers to a tap, a long press, the keyboard, and not for the control inside of it", async ({
  page,
  openDemo,
}) => {
  await openDemo("Rows");
  const row = page.getByRole("button", { name: "A tile that can be pressed" });
  const toast = page.getByRole("status");
  // On the empty part of the row, beside its texts.
  const box = (await row.boundingBox())!;
  await page.mouse.click(box.x + box.width - 2, box.y - 6);
  await expect(toast).toHaveText(/Tapped/);
  await page.getByRole("button", { name: "Remove" }).click();
  await expect(toast).toHaveText(/Removed/);
  await row.click({ delay: 600 });
  await expect(toast).toHaveText(/Held/);
  await row.press("Space");
  await expect(toast).toHaveText(/Tapped/);
  await row.press("ContextMenu");
  await expect(toast).toHaveText(/Held/);
});
