import { expect, test } from "vitest"

import { writingOf } from "./languages"

test.each([
  ["/etc/nginx/nginx.conf", "nginx"],
  ["/etc/nginx/mime.types", "nginx"],
  ["/etc/nginx/fastcgi_params", "nginx"],
  ["/etc/nginx/sites-available/example.pl", "nginx"],
  ["/etc/apache2/sites-available/shop.conf", "Configuration"],
  ["/srv/nginx/app.js", "JavaScript"],
  ["/srv/nginx/Dockerfile", "Dockerfile"],
  ["/srv/nginx/README.txt", "Plain text"],
  ["/srv/nginx/CMakeLists.txt", "CMake"],
  ["/srv/Makefile", "Configuration"],
  ["/srv/.htaccess", "Configuration"],
  ["/srv/main.tf", "Configuration"],
  ["/home/ann/.ssh/config", "Configuration"],
  ["/srv/lamps.csv", "Plain text"],
])("%s is %s", (path, name) => expect(writingOf(path, "").name).toBe(name))

test("the first line tells more than the folder", () =>
  expect(writingOf("/srv/nginx/deploy", "#!/bin/sh").name).toBe("Shell"))
