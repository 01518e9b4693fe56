# The front door. Every target installs the packages that it needs; CMake and Ninja do the building.
#
#   make run     builds the console server and starts it on its embedded database (ARGS="..." are passed on)
#   make build   builds the programs into build-release/bin
#   make install puts them into /usr/local; DESTDIR= and PREFIX=/usr are for packages
#   make smoke   builds them, starts each, and asks the server
#   make test    runs the checks and all tests; SAN=address or SAN=thread runs them under the sanitizers
#   make windows builds the launcher for Windows into build-windows/bin; its tests run it under wine
#   make bench   runs the benchmarks (ONLY=http picks by name)
#   make fuzz    runs each fuzzer for FUZZ_SECONDS
#   make format  lays the sources out (check-format only checks)
#   make lint    runs clang-tidy over them (ONLY=base/http picks by a part of the path)

SAN ?=
FUZZ_SECONDS ?= 10
JOBS ?= $(shell nproc)
TEST_BUILD := build$(if $(SAN),-$(SAN))
WITH_CLANG := -DCMAKE_C_COMPILER=clang-19 -DCMAKE_CXX_COMPILER=clang++-19
PROGRAMS := tessaly tessaly-cli tessaly-server inventory apigard-server ujrw-launcher-server \
  setupmerle portmerle hostmerle statmerle syncmerle
SOURCES = $(shell git ls-files '*.cpp' '*.h')

# $(call compile,folder,cmake options,targets)
compile = cmake -S . -B $(1) -G Ninja --log-level=WARNING $(2) && ninja -C $(1) -j$(JOBS) $(3)

.PHONY: build install run smoke test bench fuzz format check-format lint clean

build:
	@scripts/install-packages build
	@$(call compile,build-release,-DCMAKE_BUILD_TYPE=Release,$(PROGRAMS))

# It only copies: what root built here would be root's. So would be the list of the files, which nobody else could replace.
# The server must be able to read them, whatever root's umask is.
install:
	@rm -f build-release/install_manifest.txt
	@umask 022 && cmake --install build-release $(if $(PREFIX),--prefix $(PREFIX))

run:
	@scripts/install-packages build
	@$(call compile,build-release,-DCMAKE_BUILD_TYPE=Release,tessaly)
	@exec build-release/bin/tessaly server --homepath "$(CURDIR)" $(ARGS)

smoke: build
	@scripts/install-packages test
	@scripts/smoke-test

test:
	@scripts/install-packages build test
	@scripts/install-node-packages
	@scripts/check-try
	@scripts/check-layers
	@$(call compile,$(TEST_BUILD),-DSAN=$(SAN),all benchmarks)
	@scripts/with-servers ctest --test-dir $(TEST_BUILD) -j$(JOBS) --output-on-failure

# Only the launcher runs on Windows.
.PHONY: windows
windows:
	@scripts/install-packages build windows
	@cmake -S cmake/windows -B build-windows -G Ninja --log-level=WARNING && ninja -C build-windows -j$(JOBS)

test: windows

bench:
	@scripts/install-packages build test bench
	@$(call compile,build-release,-DCMAKE_BUILD_TYPE=Release,$(PROGRAMS) benchmarks)
	@scripts/run-benchmarks build-release $(ONLY)

fuzz:
	@scripts/install-packages build fuzz
	@$(call compile,build-fuzz,-DSAN=fuzzer $(WITH_CLANG),fuzzers)
	@scripts/run-fuzzers build-fuzz $(FUZZ_SECONDS) $(JOBS)

format:
	@scripts/install-packages format
	@clang-format-19 -i $(SOURCES)

check-format:
	@scripts/install-packages format
	@clang-format-19 --dry-run --Werror $(SOURCES)

lint:
	@scripts/install-packages build lint
	@cmake -S . -B build-lint -G Ninja --log-level=WARNING -DCMAKE_DISABLE_PRECOMPILE_HEADERS=ON $(WITH_CLANG)
	@run-clang-tidy-19 -quiet -p build-lint -j $(JOBS) '^(?!.*(_test\.cpp|\.pb\.cc)).*$(ONLY)'

clean:
	rm -rf build build-*/
