# Functions for ./run, ./test, ./bench and the scripts in .ci/, which source this file: they install missing packages,
# build, and run tests.

root=$(realpath "$(dirname "${BASH_SOURCE[0]}")/..")

# install_packages [LIST]: installs the Debian packages of a list that are missing, by default those in packages.txt.
install_packages() {
    local missing
    missing=$(comm -23 <(sort "${1:-$root/tools/packages.txt}") \
        <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' 2>/dev/null | sed -n 's/^installed //p' | sort -u))
    [ -z "$missing" ] && return
    echo "Installing: ${missing//$'\n'/ }"
    local sudo=()
    [ "$(id -u)" = 0 ] || sudo=(sudo)
    "${sudo[@]}" env DEBIAN_FRONTEND=noninteractive apt-get -qq update
    # shellcheck disable=SC2086
    "${sudo[@]}" env DEBIAN_FRONTEND=noninteractive apt-get -qq install -y --no-install-recommends $missing >/dev/null
}

# quietly COMMAND...: runs a command. If it fails, shows the end of its output and ends the script.
quietly() {
    local said
    said=$("$@" 2>&1) || { grep -v '^\[' <<<"$said" | tail -n 60; exit 1; }
}

# limit_jobs: makes cmake --build run fewer compilers at a time than usual if the available memory is too small for them.
# A compiler needs up to 0.7 GB, or 1.1 GB with sanitizers.
limit_jobs() {
    local need=700000  # kB
    [ -z "${SANITIZE:-}" ] || need=1100000
    export CMAKE_BUILD_PARALLEL_LEVEL=${CMAKE_BUILD_PARALLEL_LEVEL:-$(awk -v need=$need '
        /default=.* on this system/ { sub(/.*default=/, ""); jobs = $1 }
        /^MemAvailable:/ && $2 < jobs * need { jobs = $2 < need ? 1 : int($2 / need) }
        END { print jobs }' <(ninja --help 2>&1) /proc/meminfo 2>/dev/null || true)}
}

# build FOLDER [TARGET...]: builds the targets, or everything. If another build is using the folder, waits for its end.
build() {
    mkdir -p "$1"
    {
        # Code 1 means that another build has the lock. After other errors, such as on a file system without locks, the
        # build continues without one.
        flock --nonblock 9 2>/dev/null || if [ $? = 1 ]; then
            echo "Waiting for another build to end"
            flock 9
        fi
        configure_and_build "$@" 9>&-  # a service that a new package starts must not inherit the lock
    } 9<"$1"
}

# configure_and_build FOLDER [TARGET...]: installs missing packages, configures the build folder if it is new, damaged or
# was moved, then builds the targets, or everything. The variables SANITIZE, OPTIMISATION and WARNINGS_AS_ERRORS are
# options of a new folder.
configure_and_build() {
    local folder=$1 cache quiet=quietly
    shift
    install_packages
    # ccache fails if it cannot write, as in many containers, whose home folder is read-only.
    cache=$(ccache --get-config cache_dir)
    { mkdir -p "$cache" && [ -w "$cache" ]; } 2>/dev/null || export CCACHE_DISABLE=1
    # A build folder that was moved or copied together with the project still names the old place. If the disk was full,
    # CMake has written incomplete files without an error, and cannot bring build.ninja up to date any more.
    if ! grep -sqxF "CMAKE_HOME_DIRECTORY:INTERNAL=$root" "$folder/CMakeCache.txt" ||
        ! cmake --build "$folder" --target build.ninja >/dev/null 2>&1; then
        echo "Building, which takes several minutes the first time"
        quietly cmake --fresh -S "$root" -B "$folder" -G Ninja "-DSANITIZE=${SANITIZE:-}" \
            "-DOPTIMISATION=${OPTIMISATION:--O2}" "-DWARNINGS_AS_ERRORS=${WARNINGS_AS_ERRORS:-OFF}"
    fi
    limit_jobs
    [ -t 1 ] && quiet=  # on a terminal, ninja shows its progress in one line
    $quiet cmake --build "$folder" ${1:+--target "$@"}
}

# run_tests FOLDER [OPTION...]: runs the tests of a build folder; the options are those of ctest.
run_tests() {
    # In a time zone west of Greenwich, a test fails if a time is wrongly written in local time. The tests' servers are on
    # this machine, so a proxy could not reach them.
    TZ=EST5 no_proxy='*' ctest --test-dir "$1" --output-on-failure --no-tests=error -j "$(nproc)" "${@:2}"
}
