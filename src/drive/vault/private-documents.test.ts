import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { test } from "node:test";
import type { DownloadManager } from "../../downloads/download-manager.ts";
import type { DownloadTaskView } from "../../downloads/download-task.ts";
import { openTestPlatform } from "../../platform/test-platform.node.ts";
import { ChangeNotifier } from "../../toolkit/change-notifier.ts";
import { PrivateDocuments } from "./private-documents.ts";

test("a private document is gone when its space is locked, or when the app starts after a kill", async (t) => {
  const { files, directories } = openTestPlatform(t);
  const open = (directory = directories.support) => new PrivateDocuments(files, directory);
  const download = async (name: string, state: Partial<DownloadTaskView>) => {
    const filePath = path.join(directories.support, name);
    await writeFile(filePath, "secret");
    return { id: name, filePath, state: "running", isMoving: false, ...state } as DownloadTaskView;
  };
  const tasks = [
    await download("a.pdf", { isMoving: true }),
    await download("b.pdf", { isMoving: true }),
    // So far this is another file of that name.
    await download("c.pdf", {}),
    await download("d.pdf", { state: "completed" }),
  ];
  // Shares the `tasks` array, so replacing an entry later changes what the manager shows. Removing
  // a task deletes its file but leaves the entry, and `there` looks at the disk.
  const manager = Object.assign(new ChangeNotifier(), {
    taskViews: tasks,
    removeTask: (id: string) => files.remove(tasks.find((task) => task.id === id)!.filePath),
  }) as unknown as DownloadManager;
  const there = (directory = directories.support) =>
    tasks.filter(({ id }) => existsSync(path.join(directory, id))).map(({ id }) => id);

  const documents = open();
  await documents.add(manager, "a.pdf");
  await documents.deleteAll();
  assert.deepEqual(there(), ["b.pdf", "c.pdf", "d.pdf"]);

  for (const name of ["b.pdf", "d.pdf"]) await documents.add(manager, name);
  // Its file was moved away, and this is another one by now.
  tasks[3] = { ...tasks[3]!, state: "failed" };
  manager.notify();
  // Its task is neither moving nor completed, so no path is recorded for it. The call also waits
  // for the list that the notification above has caused to be written, before the directory is
  // renamed.
  await documents.add(manager, "c.pdf");
  // Before that start somebody has moved all that the app keeps.
  const moved = `${directories.support} now`;
  await files.rename(directories.support, moved);
  await open(moved).ready;
  // Only b.pdf was on the list: c.pdf never got there, and d.pdf was dropped from it when its
  // state became "failed". It is found in the renamed directory because the list holds paths
  // relative to it.
  assert.deepEqual(there(moved), ["c.pdf", "d.pdf"]);
});
