/*
 * Lets web pages misbehave in the running app and checks how much they get. Each test registers
 * pages on `site` and opens one with `host.openElsewhere`. It then looks from two sides: at the
 * app's own interface through `app`, and at what reached the site, in `site.requests` or in a list
 * that a handler fills. Scripts in a page report by asking the site for an address, so their
 * results are polled for. Two tests empty `site.requests` midway, so that what they find there
 * afterwards is new.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, pageViewOf, tapPageUntil, test } from "./app.ts";

// Playwright refuses `tap()` in a context without touch.
test.use({ hasTouch: true });

/**
 * The body stays open, so a script that follows lands inside of it. It has a height because these
 * pages hold nothing that would give it one.
 */
const head = '<meta name="viewport" content="width=device-width"><body style="height: 600px">';

interface Targets {
  readonly page: string;
  readonly script: string;
  readonly style: string;
  readonly picture: string;
}

/** Tries every way by which a page may reach a server, and tells which of them worked. Runs in a page. */
async function reach(targets: Targets): Promise<Record<string, boolean>> {
  // Resolves on failure too, so one refused load doesn't keep `reach` from trying the rest. The
  // attributes are set as properties of the element, and the handlers before it is appended, which
  // is what starts the load.
  const loads = (tag: string, attributes: object) =>
    new Promise<boolean>((resolve) => {
      const element = Object.assign(document.createElement(tag), attributes);
      element.onload = () => resolve(true);
      element.onerror = () => resolve(false);
      document.body.append(element);
    });
  // `replace` changes the first match only, so `http:` becomes `ws:` and `https:` becomes `wss:`.
  // The page's address must end in a slash for `calls` to become its path.
  const connects = new Promise<boolean>((resolve) => {
    const socket = new WebSocket(`${targets.page.replace("http", "ws")}calls`);
    socket.onopen = () => resolve(true);
    socket.onerror = () => resolve(false);
  });
  // A fetch that the browser blocks rejects, and an answer with an error status has `ok` false:
  // both count as not reached.
  const reads = fetch(targets.page).then(
    (answer) => answer.ok,
    () => false,
  );
  // The socket and the fetch are already on their way here, while the three loads start one after
  // the other, each when the one before has ended.
  return {
    socket: await connects,
    page: await reads,
    script: await loads("script", { src: targets.script, type: "module" }),
    style: await loads("link", { href: targets.style, rel: "stylesheet" }),
    picture: await loads("img", { src: targets.picture }),
  };
}

test("a web page reaches nothing of the host, even if it knew every address", async ({ app, host, site }) => {
  // The picture really exists in the host's data folder. Without it the page would fail to load it
  // for the wrong reason, and the app's own page couldn't load it at the end.
  const picture = path.join(host.dataFolder, "support", "private.svg");
  await mkdir(path.dirname(picture), { recursive: true });
  await writeFile(picture, '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>');
  const targets = await app.evaluate(() => ({
    page: location.href,
    script: document.querySelector<HTMLScriptElement>("script[src]")!.src,
    style: document.querySelector<HTMLLinkElement>("link[rel=stylesheet]")!.href,
  }));
  const all = { ...targets, picture: `${host.address}picture?path=${picture}` };

  // `${reach}` puts the function's source text into the page, so `reach` may use nothing but its
  // parameter and what a browser offers. Going to `/report?` carries the result out as a request.
  site.page(
    "/",
    `<body><script>
      (${reach})(${JSON.stringify(all)}).then((reached) => {
        location = "/report?" + encodeURIComponent(JSON.stringify(reached));
      });
    </script>`,
  );
  await host.openElsewhere(site.address);
  // `/report?` has eight characters, so `slice(8)` leaves the encoded JSON. Until the report comes
  // this is undefined, and the poll goes on.
  const report = () => site.requests.find((request) => request.startsWith("/report?"))?.slice(8);
  await expect.poll(report).toBeTruthy();
  const nothing = { socket: false, page: false, script: false, style: false, picture: false };
  expect(JSON.parse(decodeURIComponent(report()!))).toEqual(nothing);

  // The addresses are right: the app's own page reaches them all.
  expect(await app.evaluate(reach, all)).toEqual({
    socket: true,
    page: true,
    script: true,
    style: true,
    picture: true,
  });
});

test("a page can't borrow the name of a site that doesn't answer", async ({ app, host, site }) => {
  // The handler never ends its response, so a visit to the bank stays pending. The other host name
  // makes it another origin than the hostile page, though the same server is behind both.
  const bank = site.page("/bank", () => {}).replace("127.0.0.1", "localhost");
  const hostile = site.page(
    "/hostile",
    `${head}<script>
      onclick = () => { open("${bank}?opened").document.body.textContent = "Your password, please" };
      // A page that leaves before it was drawn takes no taps.
      onload = () => requestAnimationFrame(() => setTimeout(() => { location = "${bank}"; }, 100));
      setInterval(() => fetch("/still-here"), 100);
    </script>`,
  );
  await host.openElsewhere(hostile);
  await expect.poll(() => site.requests).toContain("/bank");
  // Emptied so that the next `/still-here` was sent after the bank was asked for. It proves that
  // the hostile page is still the one running, and so the one to be named in the address bar.
  site.requests.length = 0;
  await expect.poll(() => site.requests).toContain("/still-here");
  await expect(app.getByRole("button", { name: "Address bar: 127.0.0.1" })).toBeVisible();

  // A tap makes the page open a second tab and write into it. The bank hasn't answered there, so
  // the address bar must not show its name.
  await tapPageUntil(app, app.getByRole("button", { name: "Tabs" }).filter({ hasText: "2" }));
  await expect(app.getByRole("textbox", { name: "Address bar" })).toHaveValue("");
});

test("a long name shows its end, which tells whose it is", async ({ app, host, site }) => {
  const name = "accounts.bank.example.sign-in.to-your-own-account.and-go-on.localhost";
  await host.openElsewhere(site.page("/", head).replace("127.0.0.1", name));
  const address = app.getByRole("button", { name: `Address bar: ${name}` });
  // A range around the contents measures the text in full, even where the button cuts it off. Text
  // that ends at 350 in a button that ends at 300 gives 50 hidden pixels; zero or less means that
  // the end is in sight.
  const hiddenPixels = () =>
    address.evaluate((button) => {
      const range = document.createRange();
      range.selectNodeContents(button);
      return range.getBoundingClientRect().right - button.getBoundingClientRect().right;
    });
  await expect.poll(hiddenPixels).toBeLessThanOrEqual(0);
});

test("a page that offers files without end is refused once and for all", async ({ app, host, site }) => {
  site.page("/file", (_, response) => response.setHeader("Content-Disposition", "attachment").end("x"));
  const hostile = site.page(
    "/hostile",
    `${head}<script>
      const link = Object.assign(document.createElement("a"), { href: "/file", download: "file" });
      setInterval(() => link.click(), 100);
    </script>`,
  );
  await host.openElsewhere(hostile);
  const question = app.getByRole("alertdialog", { name: "Download file" });
  await app.getByRole("button", { name: "Cancel" }).tap();
  await expect(question).toBeHidden();
  // The page goes on clicking after the refusal. Only when more than ten new requests have come
  // does a missing question mean anything.
  site.requests.length = 0;
  await expect.poll(() => site.requests.length).toBeGreaterThan(10);
  await expect(question).toBeHidden();
});

test("who lets a page use the microphone gives it nothing else", async ({ app, host, site }) => {
  // The script gathers the names of events whose `detail` is read, or during which its constraints
  // are read. Once the request is settled it sends events of those names itself, which claim all
  // three devices in two notations.
  const hostile = site.page(
    "/hostile",
    `${head}<script>
      const names = new Set();
      const { get } = Object.getOwnPropertyDescriptor(CustomEvent.prototype, "detail");
      Object.defineProperty(CustomEvent.prototype, "detail", { get() { names.add(this.type); return get.call(this) } });
      const constraints = { get audio() { if (window.event) names.add(event.type); return true } };
      const all = ["microphone", "camera", "geolocation"];
      navigator.mediaDevices.getUserMedia(constraints).catch(() => {}).then(async () => {
        for (const name of names) {
          for (const detail of [JSON.stringify({ id: 9, devices: all }), "9 " + all.join(" ")])
            dispatchEvent(new CustomEvent(name.replace(/-(answer|back)$/, ""), { detail }));
        }
        const states = await Promise.all(all.map((name) => navigator.permissions.query({ name })));
        fetch("/states?" + states.map(({ state }) => state === "granted"));
      });
    </script>`,
  );
  await host.openElsewhere(hostile);
  await expect(app.getByText("127.0.0.1 wants to use your microphone")).toBeVisible();
  await app.getByRole("button", { name: "Allow" }).tap();
  // The three answers stand in the order of `all`: microphone granted, camera and geolocation not.
  await expect.poll(() => site.requests).toContain("/states?true,false,false");
  await expect(app.getByRole("alertdialog")).toBeHidden();
});

test("a request that a page makes doesn't pass for the person's own", async ({ app, host, site }) => {
  // `sec-fetch-site` is the browser's word on who began a visit: `none` stands for the person,
  // `cross-site` for another site.
  const visits: unknown[] = [];
  const bank = site.page("/bank", ({ headers }, response) => {
    visits.push([headers["sec-fetch-site"], headers.cookie]);
    // The first visit sets a strict cookie, which browsers leave out of visits that another site
    // began. A later visit that brought it along would have passed for the person's own.
    response.setHeader("Set-Cookie", "who=Ada; SameSite=Strict").end("The bank");
  });
  // An `intent:` link is Android's notation for something to be opened, and `scheme=http` in its
  // fragment makes it mean the bank's page under its `localhost` name.
  const link = `${bank.replace("http://127.0.0.1", "intent://localhost")}#Intent;scheme=http;end`;
  await host.openElsewhere(bank.replace("127.0.0.1", "localhost"));
  await expect.poll(() => visits).toEqual([["none", undefined]]);
  await host.openElsewhere(site.page("/goes", `${head}<script>location = "${link}"</script>`));
  await expect.poll(() => visits.slice(1)).toEqual([["cross-site", undefined]]);
  await host.openElsewhere(site.page("/opens", `${head}<script>onclick = () => open("${link}")</script>`));
  // A tap may come before the page can take it, so tap and wait are repeated together. That may
  // open the bank more than once; the third visit is the one that is looked at.
  await expect(async () => {
    await pageViewOf(app).tap();
    await expect.poll(() => visits.length, { timeout: 1000 }).toBeGreaterThan(2);
  }).toPass();
  expect(visits[2]).toEqual(["cross-site", undefined]);
});
